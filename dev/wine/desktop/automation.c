// UI Automation for wine, whose own knows no controls: every window of the desktop is an element, its child windows are
// the controls. The interfaces are those of the compiler's headers, so whoever declares them otherwise fails here.
// Windows and controls of certain classes are as troublesome as real ones can be.
#define COBJMACROS
#define INITGUID
#include <windows.h>
#include <ole2.h>
#include <uiautomationcore.h>
#include <uiautomationclient.h>

#define MAX_PROPERTIES 20
#define SHORT_TEXT 200
#define MAX_TEXT 100000

// Of a request for elements, and of each element that it has brought: only these can be read.
typedef struct {
  PROPERTYID ids[MAX_PROPERTIES];
  int count;
} Properties;

// Every object here has this form, whatever its interface.
typedef struct {
  const void *functions;
  const IID *type;
  LONG references;
  HWND window;
  Properties asked;
  // Of an array of elements:
  HWND *windows;
  int length;
  // Of a condition:
  PROPERTYID property;
  VARIANT value;
} Object;

static HRESULT WINAPI query(void *self, REFIID wanted, void **answer) {
  Object *object = self;
  *answer = NULL;
  if (!IsEqualIID(wanted, &IID_IUnknown) && !IsEqualIID(wanted, object->type)) return E_NOINTERFACE;
  InterlockedIncrement(&object->references);
  *answer = self;
  return S_OK;
}

static ULONG WINAPI hold(void *self) {
  return InterlockedIncrement(&((Object *)self)->references);
}

static ULONG WINAPI release(void *self) {
  Object *object = self;
  LONG left = InterlockedDecrement(&object->references);
  if (left == 0) {
    free(object->windows);
    VariantClear(&object->value);
    free(object);
  }
  return left;
}

#define UNKNOWN .QueryInterface = (void *)query, .AddRef = (void *)hold, .Release = (void *)release

static Object *create(const void *functions, const IID *type, HWND window) {
  Object *object = calloc(1, sizeof *object);
  object->functions = functions;
  object->type = type;
  object->references = 1;
  object->window = window;
  return object;
}

#define KNOWN_CLASSES 251

// A window keeps its class, and every question about it goes to wine's server: the answers are kept.
static BOOL isOfClass(HWND window, const WCHAR *wanted) {
  static struct { HWND window; WCHAR name[100]; } known[KNOWN_CLASSES];
  static SRWLOCK lock = SRWLOCK_INIT;
  int place = (ULONG_PTR)window % KNOWN_CLASSES;
  AcquireSRWLockExclusive(&lock);
  if (known[place].window != window) {
    known[place].window = window;
    if (!GetClassNameW(window, known[place].name, 100)) known[place].name[0] = 0;
  }
  BOOL isSo = _wcsicmp(known[place].name, wanted) == 0;
  ReleaseSRWLockExclusive(&lock);
  return isSo;
}

// Unlike GetWindowText, the message reads the controls of other programs too.
static BSTR textOf(HWND window) {
  // Room for a long text takes time in both programs, and few texts need it.
  WCHAR start[SHORT_TEXT] = L"";
  if (SendMessageW(window, WM_GETTEXT, SHORT_TEXT, (LPARAM)start) < SHORT_TEXT - 1) return SysAllocString(start);
  WCHAR *text = calloc(MAX_TEXT, sizeof *text);
  SendMessageW(window, WM_GETTEXT, MAX_TEXT, (LPARAM)text);
  BSTR answer = SysAllocString(text);
  free(text);
  return answer;
}

static LONG typeOf(HWND window) {
  static const struct { const WCHAR *className; LONG type; } types[] = {
    {L"Button", UIA_ButtonControlTypeId}, {L"Edit", UIA_EditControlTypeId}, {L"Static", UIA_TextControlTypeId},
    {L"ListBox", UIA_ListControlTypeId}, {L"Chrome_RenderWidgetHostHWND", UIA_DocumentControlTypeId},
  };
  for (int i = 0; i < 5; i++) if (isOfClass(window, types[i].className)) return types[i].type;
  return GetAncestor(window, GA_ROOT) == window ? UIA_WindowControlTypeId : UIA_PaneControlTypeId;
}

static void setText(VARIANT *value, BSTR text) {
  value->vt = VT_BSTR;
  value->bstrVal = text;
}

static void setNumber(VARIANT *value, LONG number) {
  value->vt = VT_I4;
  value->lVal = number;
}

static void setRectangle(VARIANT *value, HWND window) {
  RECT edges;
  GetWindowRect(window, &edges);
  double sides[4] = {edges.left, edges.top, edges.right - edges.left, edges.bottom - edges.top};
  value->vt = VT_ARRAY | VT_R8;
  value->parray = SafeArrayCreateVector(VT_R8, 0, 4);
  for (LONG i = 0; i < 4; i++) SafeArrayPutElement(value->parray, &i, &sides[i]);
}

static void setTruth(VARIANT *value, BOOL truth) {
  value->vt = VT_BOOL;
  value->boolVal = truth ? VARIANT_TRUE : VARIANT_FALSE;
}

static BOOL isOutOfView(HWND window) {
  RECT edges, view, seen;
  GetWindowRect(window, &edges);
  GetWindowRect(GetAncestor(window, GA_ROOT), &view);
  return !IntersectRect(&seen, &edges, &view);
}

static BOOL hasProperty(const Properties *asked, PROPERTYID property) {
  for (int i = 0; i < asked->count; i++) if (asked->ids[i] == property) return TRUE;
  return FALSE;
}

static void readProperty(HWND window, PROPERTYID property, VARIANT *value) {
  WCHAR text[100] = L"";
  DWORD process;
  VariantInit(value);
  switch (property) {
    case UIA_BoundingRectanglePropertyId: setRectangle(value, window); break;
    case UIA_ProcessIdPropertyId: GetWindowThreadProcessId(window, &process); setNumber(value, process); break;
    case UIA_ControlTypePropertyId: setNumber(value, typeOf(window)); break;
    case UIA_NamePropertyId: setText(value, isOfClass(window, L"Edit") ? SysAllocString(L"") : textOf(window)); break;
    case UIA_AutomationIdPropertyId:
      wsprintfW(text, L"%d", GetDlgCtrlID(window));
      setText(value, SysAllocString(text));
      break;
    case UIA_ClassNamePropertyId: GetClassNameW(window, text, 100); setText(value, SysAllocString(text)); break;
    case UIA_NativeWindowHandlePropertyId: setNumber(value, (LONG)(LONG_PTR)window); break;
    case UIA_IsOffscreenPropertyId: setTruth(value, isOutOfView(window)); break;
    case UIA_ValueValuePropertyId:
      setText(value, isOfClass(window, L"Edit") ? textOf(window) : SysAllocString(L""));
      break;
  }
}

static HRESULT WINAPI getProperty(IUIAutomationElement *self, PROPERTYID property, VARIANT *value) {
  Object *object = (Object *)self;
  if (!hasProperty(&object->asked, property)) return E_INVALIDARG;
  readProperty(object->window, property, value);
  return S_OK;
}

static HRESULT WINAPI getValue(IUIAutomationValuePattern *self, BSTR *value) {
  *value = textOf(((Object *)self)->window);
  return S_OK;
}
static const IUIAutomationValuePatternVtbl valuePattern = {UNKNOWN, .get_CurrentValue = getValue};

static HRESULT WINAPI getPattern(IUIAutomationElement *self, PATTERNID pattern, IUnknown **answer) {
  HWND window = ((Object *)self)->window;
  BOOL isThere = pattern == UIA_ValuePatternId && isOfClass(window, L"Edit");
  *answer = isThere ? (IUnknown *)create(&valuePattern, &IID_IUIAutomationValuePattern, window) : NULL;
  return S_OK;
}

static const IUIAutomationElementVtbl element;

static BOOL isRefused(HWND window, const Properties *asked) {
  BOOL isPassword = isOfClass(window, L"Edit") && (GetWindowLongW(window, GWL_STYLE) & ES_PASSWORD);
  return isPassword && hasProperty(asked, UIA_ValueValuePropertyId);
}

#define PAGE L"Chrome_RenderWidgetHostHWND"
#define DESCRIPTION_MS 300

// A page is described some time after somebody has asked for names, and has no children before.
static void askForPage(HWND window, const Properties *asked) {
  if (!hasProperty(asked, UIA_NamePropertyId)) return;
  HWND page = FindWindowExW(GetAncestor(window, GA_ROOT), NULL, PAGE, NULL);
  if (page && !GetPropW(page, L"asked")) SetPropW(page, L"asked", (HANDLE)(ULONG_PTR)GetTickCount());
}
static BOOL isDescribed(HWND page) {
  if (!isOfClass(page, PAGE)) return TRUE;
  DWORD asked = (DWORD)(ULONG_PTR)GetPropW(page, L"asked");
  return asked && GetTickCount() - asked > DESCRIPTION_MS;
}

static HRESULT elementOf(HWND window, const Properties *asked, IUIAutomationElement **answer) {
  *answer = NULL;
  if (!window) return S_OK;
  if (isRefused(window, asked)) return E_ACCESSDENIED;
  askForPage(window, asked);
  Object *object = create(&element, &IID_IUIAutomationElement, window);
  object->asked = *asked;
  *answer = (IUIAutomationElement *)object;
  return S_OK;
}

static HRESULT WINAPI getLength(IUIAutomationElementArray *self, int *length) {
  *length = ((Object *)self)->length;
  return S_OK;
}
static HRESULT WINAPI getElement(IUIAutomationElementArray *self, int index, IUIAutomationElement **answer) {
  Object *object = (Object *)self;
  return elementOf(object->windows[index], &object->asked, answer);
}
static const IUIAutomationElementArrayVtbl array = {UNKNOWN, .get_Length = getLength, .GetElement = getElement};

typedef struct {
  Object *condition, *found;
  HRESULT result;
} Search;

static BOOL CALLBACK gather(HWND window, LPARAM data) {
  Search *search = (Search *)data;
  VARIANT value;
  if (!isDescribed(GetParent(window))) return TRUE;
  readProperty(window, search->condition->property, &value);
  if (VarCmp(&value, &search->condition->value, LOCALE_INVARIANT, 0) == VARCMP_EQ) {
    Object *found = search->found;
    found->windows = realloc(found->windows, (found->length + 1) * sizeof(HWND));
    found->windows[found->length++] = window;
    if (isRefused(window, &found->asked)) search->result = E_ACCESSDENIED;
  }
  VariantClear(&value);
  return TRUE;
}

static HRESULT WINAPI findAll(
    IUIAutomationElement *self, enum TreeScope scope, IUIAutomationCondition *condition,
    IUIAutomationCacheRequest *request, IUIAutomationElementArray **answer) {
  Search search = {(Object *)condition, create(&array, &IID_IUIAutomationElementArray, NULL)};
  HWND window = ((Object *)self)->window;
  *answer = NULL;
  if (scope != TreeScope_Descendants) return E_INVALIDARG;
  search.found->asked = ((Object *)request)->asked;
  askForPage(window, &search.found->asked);
  EnumChildWindows(window, gather, (LPARAM)&search);
  if (search.result == S_OK) *answer = (IUIAutomationElementArray *)search.found;
  else release(search.found);
  return search.result;
}

static const IUIAutomationElementVtbl element = {
  UNKNOWN, .FindAllBuildCache = findAll, .GetCachedPropertyValue = getProperty, .GetCurrentPattern = getPattern,
};

// The compiler lacks its name, UIA_E_ELEMENTNOTAVAILABLE.
#define VANISHED ((HRESULT)0x80040201)
#define SLOW_MS 100

// Nothing leads on from a control that has vanished.
static BOOL isThere(HWND window) {
  if (isOfClass(GetAncestor(window, GA_ROOT), L"SlowWindow")) Sleep(SLOW_MS);
  return IsWindow(window) && !isOfClass(window, L"VanishedControl");
}
#define STEP(name, next) \
  static HRESULT WINAPI name( \
      IUIAutomationTreeWalker *self, IUIAutomationElement *from, IUIAutomationCacheRequest *request, \
      IUIAutomationElement **answer) { \
    HWND window = ((Object *)from)->window; \
    *answer = NULL; \
    return isThere(window) ? elementOf(next, &((Object *)request)->asked, answer) : VANISHED; \
  }
STEP(getParent, GetAncestor(window, GA_PARENT))
STEP(getFirstChild, isDescribed(window) ? GetWindow(window, GW_CHILD) : NULL)
STEP(getNext, GetWindow(window, GW_HWNDNEXT))
STEP(getPrevious, GetWindow(window, GW_HWNDPREV))
static const IUIAutomationTreeWalkerVtbl walker = {
  UNKNOWN, .GetParentElementBuildCache = getParent, .GetFirstChildElementBuildCache = getFirstChild,
  .GetNextSiblingElementBuildCache = getNext, .GetPreviousSiblingElementBuildCache = getPrevious,
};

static HRESULT WINAPI addProperty(IUIAutomationCacheRequest *self, PROPERTYID property) {
  Properties *asked = &((Object *)self)->asked;
  if (asked->count == MAX_PROPERTIES) return E_OUTOFMEMORY;
  asked->ids[asked->count++] = property;
  return S_OK;
}
static const IUIAutomationCacheRequestVtbl cacheRequest = {UNKNOWN, .AddProperty = addProperty};
static const IUIAutomationConditionVtbl propertyCondition = {UNKNOWN};

static HRESULT WINAPI fromHandle(
    IUIAutomation *self, UIA_HWND window, IUIAutomationCacheRequest *request, IUIAutomationElement **answer) {
  *answer = NULL;
  if (isOfClass(window, L"RefusingWindow")) return E_ACCESSDENIED;
  return IsWindow(window) ? elementOf(window, &((Object *)request)->asked, answer) : E_INVALIDARG;
}
static HRESULT WINAPI fromPoint(
    IUIAutomation *self, POINT point, IUIAutomationCacheRequest *request, IUIAutomationElement **answer) {
  return elementOf(WindowFromPoint(point), &((Object *)request)->asked, answer);
}
static HRESULT WINAPI getWalker(IUIAutomation *self, IUIAutomationTreeWalker **answer) {
  *answer = (IUIAutomationTreeWalker *)create(&walker, &IID_IUIAutomationTreeWalker, NULL);
  return S_OK;
}
static HRESULT WINAPI createRequest(IUIAutomation *self, IUIAutomationCacheRequest **answer) {
  *answer = (IUIAutomationCacheRequest *)create(&cacheRequest, &IID_IUIAutomationCacheRequest, NULL);
  return S_OK;
}
static HRESULT WINAPI createCondition(
    IUIAutomation *self, PROPERTYID property, VARIANT value, IUIAutomationCondition **answer) {
  Object *condition = create(&propertyCondition, &IID_IUIAutomationCondition, NULL);
  condition->property = property;
  VariantCopy(&condition->value, &value);
  *answer = (IUIAutomationCondition *)condition;
  return S_OK;
}
static const IUIAutomationVtbl automation = {
  UNKNOWN, .ElementFromHandleBuildCache = fromHandle, .ElementFromPointBuildCache = fromPoint,
  .get_ControlViewWalker = getWalker, .CreateCacheRequest = createRequest,
  .CreatePropertyCondition = createCondition,
};

static HRESULT answerOnce(Object *object, REFIID wanted, void **answer) {
  HRESULT result = query(object, wanted, answer);
  release(object);
  return result;
}
static HRESULT WINAPI createInstance(IClassFactory *self, IUnknown *outer, REFIID wanted, void **answer) {
  return answerOnce(create(&automation, &IID_IUIAutomation, NULL), wanted, answer);
}
static HRESULT WINAPI lockServer(IClassFactory *self, BOOL isLocked) {
  return S_OK;
}
static const IClassFactoryVtbl factory = {UNKNOWN, .CreateInstance = createInstance, .LockServer = lockServer};

__declspec(dllexport) HRESULT WINAPI DllGetClassObject(REFCLSID class, REFIID wanted, void **answer) {
  return answerOnce(create(&factory, &IID_IClassFactory, NULL), wanted, answer);
}
