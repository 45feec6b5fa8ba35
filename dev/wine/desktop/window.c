// A window to test against: `window.exe [title [left [top [extra buttons [class]]]]]`. It has a text box (id 101), two buttons
// called Save (102, and 104 in a toolbar), a check box (103), a button out of view (105), and it shows in its title what is
// done to it. Some classes have more: see below.
#include <stdio.h>
#include <windows.h>
#include <windowsx.h>

static WCHAR name[100] = L"Window";
static POINT pressedAt;

static void tell(HWND window, const WCHAR *format, int x, int y) {
  WCHAR what[100], title[250];
  swprintf(what, 100, format, x, y);
  swprintf(title, 250, L"%ls: %ls", name, what);
  SetWindowTextW(window, title);
}

static LRESULT CALLBACK onMessage(HWND window, UINT message, WPARAM first, LPARAM second) {
  int x = GET_X_LPARAM(second), y = GET_Y_LPARAM(second);
  switch (message) {
    case WM_COMMAND: if (LOWORD(first) > 101) tell(window, L"button %d", LOWORD(first), 0); return 0;
    case WM_LBUTTONDOWN: pressedAt = (POINT){x, y}; return 0;
    case WM_LBUTTONUP:
      // The end of a double click.
      if (pressedAt.x < 0) return 0;
      if (x == pressedAt.x && y == pressedAt.y) tell(window, L"click %d,%d", x, y);
      else tell(window, L"drag by %d,%d", x - pressedAt.x, y - pressedAt.y);
      return 0;
    case WM_LBUTTONDBLCLK: tell(window, L"double click %d,%d", x, y); pressedAt.x = -1; return 0;
    case WM_RBUTTONUP: tell(window, L"right click %d,%d", x, y); return 0;
    case WM_MOUSEWHEEL: tell(window, L"wheel %d", GET_WHEEL_DELTA_WPARAM(first), 0); return 0;
    case WM_DESTROY: PostQuitMessage(0); return 0;
  }
  return DefWindowProcW(window, message, first, second);
}

static HWND add(HWND parent, const WCHAR *type, const WCHAR *text, DWORD style, RECT place, int id) {
  return CreateWindowW(type, text, WS_CHILD | WS_VISIBLE | style, place.left, place.top, place.right, place.bottom,
    parent, (HMENU)(INT_PTR)id, NULL, NULL);
}

int wmain(int count, WCHAR **given) {
  if (count > 1) lstrcpynW(name, given[1], 100);
  int left = count > 2 ? _wtoi(given[2]) : 100, top = count > 3 ? _wtoi(given[3]) : 100;
  int extra = count > 4 ? _wtoi(given[4]) : 0;
  BOOL isBrowser = count > 5 && !lstrcmpW(given[5], L"Chrome_WidgetWin_1");
  WNDCLASSW toolbar = {
    .lpfnWndProc = DefWindowProcW, .lpszClassName = isBrowser ? L"Chrome_RenderWidgetHostHWND" : L"ToolbarWindow32",
  };
  RegisterClassW(&toolbar);
  WNDCLASSW vanished = {.lpfnWndProc = DefWindowProcW, .lpszClassName = L"VanishedControl"};
  RegisterClassW(&vanished);
  WNDCLASSW class = {
    .style = CS_DBLCLKS, .lpfnWndProc = onMessage, .lpszClassName = count > 5 ? given[5] : L"TestWindow",
    .hbrBackground = CreateSolidBrush(RGB(0, 128, 255)), .hCursor = LoadCursorW(NULL, (LPCWSTR)IDC_ARROW),
  };
  RegisterClassW(&class);
  HWND window = CreateWindowW(class.lpszClassName, name, WS_OVERLAPPEDWINDOW | WS_VISIBLE, left, top, 400, 300,
    NULL, NULL, NULL, NULL);
  HWND text = add(window, L"EDIT", L"", WS_BORDER | ES_MULTILINE | ES_AUTOVSCROLL, (RECT){10, 10, 300, 60}, 101);
  add(window, L"BUTTON", L"Save", 0, (RECT){10, 80, 120, 30}, 102);
  add(window, L"BUTTON", L"Keep", BS_AUTOCHECKBOX, (RECT){150, 80, 120, 30}, 103);
  HWND bar = add(window, toolbar.lpszClassName, L"", 0, (RECT){10, 120, 300, 40}, 0);
  add(bar, L"BUTTON", L"Save", 0, (RECT){0, 0, 120, 30}, 104);
  for (int i = 0; i < extra; i++) add(window, L"BUTTON", L"Extra", 0, (RECT){10 + i % 10 * 35, 170 + i / 10 * 12, 33, 11}, 200);
  add(window, L"BUTTON", L"Below", 0, (RECT){10, 1000, 120, 30}, 105);
  if (count > 5 && !lstrcmpW(given[5], L"LoginWindow")) {
    add(window, L"EDIT", L"secret", WS_BORDER | ES_PASSWORD, (RECT){10, 170, 120, 30}, 106);
    add(window, L"BUTTON", L"Log in", 0, (RECT){150, 170, 120, 30}, 107);
    add(window, vanished.lpszClassName, L"Gone", 0, (RECT){10, 210, 120, 30}, 108);
    add(window, L"BUTTON", L"Never reached", 0, (RECT){150, 210, 120, 30}, 109);
  }
  SetFocus(text);
  for (MSG message; GetMessageW(&message, NULL, 0, 0) > 0; DispatchMessageW(&message)) TranslateMessage(&message);
  return 0;
}
