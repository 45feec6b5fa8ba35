// UI Automation for wine, whose own knows no controls: every window of the desktop is an element, its child windows are
// the controls. The interfaces are those of the compiler's headers, so whoever declares them otherwise fails here.
#define COBJMACROS
#define INITGUID
#include <windows.h>
#include <ole2.h>
#include <uiautomationcore.h>
#include <uiautomationclient.h>

// Every object here has this form, whatever its interface.
typedef struct {
  const void *functions;
  const IID *type;
  LONG references;
  HWND window;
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

static BOOL isOfClass(HWND window, const WCHAR *wanted) {
  WCHAR name[100] = L"";
  GetClassNameW(window, name, 100);
  return lstrcmpiW(name, wanted) == 0;
}

// Unlike GetWindowText, the message reads the controls of other programs too.
static BSTR textOf(HWND window) {
  static WCHAR text[100000];
  text[0] = 0;
  SendMessageW(window, WM_GETTEXT, 100000, (LPARAM)text);
  return SysAllocString(text);
}

static LONG typeOf(HWND window) {
  static const struct { const WCHAR *className; LONG type; } types[] = {
    {L"Button", UIA_ButtonControlTypeId}, {L"Edit", UIA_EditControlTypeId}, {L"Static", UIA_TextControlTypeId},
    {L"ListBox", UIA_ListControlTypeId},
  };
  for (int i = 0; i < 4; i++) if (isOfClass(window, types[i].className)) return types[i].type;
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

static HRESULT WINAPI getProperty(IUIAutomationElement *self, PROPERTYID property, VARIANT *value) {
  HWND window = ((Object *)self)->window;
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
    case UIA_ValueValuePropertyId:
      setText(value, isOfClass(window, L"Edit") ? textOf(window) : SysAllocString(L""));
      break;
  }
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

static HRESULT elementOf(HWND window, IUIAutomationElement **answer) {
  *answer = window ? (IUIAutomationElement *)create(&element, &IID_IUIAutomationElement, window) : NULL;
  return S_OK;
}

static HRESULT WINAPI getLength(IUIAutomationElementArray *self, int *length) {
  *length = ((Object *)self)->length;
  return S_OK;
}
static HRESULT WINAPI getElement(IUIAutomationElementArray *self, int index, IUIAutomationElement **answer) {
  return elementOf(((Object *)self)->windows[index], answer);
}
static const IUIAutomationElementArrayVtbl array = {UNKNOWN, .get_Length = getLength, .GetElement = getElement};

typedef struct {
  Object *condition, *found;
} Search;

static BOOL CALLBACK gather(HWND window, LPARAM data) {
  Search *search = (Search *)data;
  Object asked = {.window = window};
  VARIANT value;
  getProperty((IUIAutomationElement *)&asked, search->condition->property, &value);
  if (VarCmp(&value, &search->condition->value, LOCALE_INVARIANT, 0) == VARCMP_EQ) {
    Object *found = search->found;
    found->windows = realloc(found->windows, (found->length + 1) * sizeof(HWND));
    found->windows[found->length++] = window;
  }
  VariantClear(&value);
  return TRUE;
}

static HRESULT WINAPI findAll(
    IUIAutomationElement *self, enum TreeScope scope, IUIAutomationCondition *condition,
    IUIAutomationCacheRequest *request, IUIAutomationElementArray **answer) {
  Search search = {(Object *)condition, create(&array, &IID_IUIAutomationElementArray, NULL)};
  if (scope != TreeScope_Descendants) return E_INVALIDARG;
  EnumChildWindows(((Object *)self)->window, gather, (LPARAM)&search);
  *answer = (IUIAutomationElementArray *)search.found;
  return S_OK;
}

static const IUIAutomationElementVtbl element = {
  UNKNOWN, .FindAllBuildCache = findAll, .GetCachedPropertyValue = getProperty, .GetCurrentPattern = getPattern,
};

static HRESULT WINAPI getParent(
    IUIAutomationTreeWalker *self, IUIAutomationElement *child, IUIAutomationCacheRequest *request,
    IUIAutomationElement **answer) {
  return elementOf(GetAncestor(((Object *)child)->window, GA_PARENT), answer);
}
#define STEP(name, way) \
  static HRESULT WINAPI name( \
      IUIAutomationTreeWalker *self, IUIAutomationElement *from, IUIAutomationCacheRequest *request, \
      IUIAutomationElement **answer) { \
    return elementOf(GetWindow(((Object *)from)->window, way), answer); \
  }
STEP(getFirstChild, GW_CHILD)
STEP(getNext, GW_HWNDNEXT)
STEP(getPrevious, GW_HWNDPREV)
static const IUIAutomationTreeWalkerVtbl walker = {
  UNKNOWN, .GetParentElementBuildCache = getParent, .GetFirstChildElementBuildCache = getFirstChild,
  .GetNextSiblingElementBuildCache = getNext, .GetPreviousSiblingElementBuildCache = getPrevious,
};

static HRESULT WINAPI addProperty(IUIAutomationCacheRequest *self, PROPERTYID property) {
  return S_OK;
}
static const IUIAutomationCacheRequestVtbl cacheRequest = {UNKNOWN, .AddProperty = addProperty};
static const IUIAutomationConditionVtbl propertyCondition = {UNKNOWN};

static HRESULT WINAPI fromHandle(
    IUIAutomation *self, UIA_HWND window, IUIAutomationCacheRequest *request, IUIAutomationElement **answer) {
  *answer = NULL;
  return IsWindow(window) ? elementOf(window, answer) : E_INVALIDARG;
}
static HRESULT WINAPI fromPoint(
    IUIAutomation *self, POINT point, IUIAutomationCacheRequest *request, IUIAutomationElement **answer) {
  return elementOf(WindowFromPoint(point), answer);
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
