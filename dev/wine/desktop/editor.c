// An editor to replay recordings on. Its dialog "Save" takes a second to open, from the menu or by Ctrl+S; a right click
// beside the text opens the menu of a hidden window, as an icon beside the clock does. Its title tells what came of them,
// and of its list.
#include <stdio.h>
#include <windows.h>

enum { SAVE = 1001, QUIT, LIST };
#define OPENING_MS 1000

static HWND editor, text, list, dialog, name, hidden;

static void tell(const WCHAR *what, HWND box) {
  WCHAR given[100] = L"", written[100] = L"", title[300];
  GetWindowTextW(box, given, 100);
  GetWindowTextW(text, written, 100);
  swprintf(title, 300, L"%ls [%ls] [%ls] - Editor", what, given, written);
  SetWindowTextW(editor, title);
}

static HMENU menuWith(const WCHAR *entry, int id) {
  HMENU menu = CreatePopupMenu();
  AppendMenuW(menu, MF_STRING, id, entry);
  return menu;
}

static void openDialog(void) {
  dialog = CreateWindowW(L"Editor", L"Save", WS_POPUP | WS_CAPTION | WS_VISIBLE, 600, 400, 300, 100, editor, NULL, NULL, NULL);
  name = CreateWindowW(L"EDIT", L"", WS_CHILD | WS_VISIBLE | WS_BORDER, 10, 10, 250, 24, dialog, NULL, NULL, NULL);
  EnableWindow(editor, FALSE);
  SetForegroundWindow(dialog);
  SetFocus(name);
}

static void closeDialog(void) {
  tell(L"saved", name);
  EnableWindow(editor, TRUE);
  DestroyWindow(dialog);
  SetFocus(text);
}

static void showHiddenMenu(void) {
  POINT at;
  GetCursorPos(&at);
  SetForegroundWindow(hidden);
  if (TrackPopupMenu(menuWith(L"Quit", QUIT), TPM_RETURNCMD, at.x, at.y, 0, hidden, NULL)) tell(L"quit", NULL);
}

static LRESULT CALLBACK onMessage(HWND window, UINT message, WPARAM first, LPARAM second) {
  switch (message) {
    case WM_COMMAND:
      if (LOWORD(first) == SAVE) SetTimer(window, SAVE, OPENING_MS, NULL);
      if (first == MAKEWPARAM(LIST, CBN_SELENDOK)) tell(L"chosen", list);
      return 0;
    case WM_TIMER: KillTimer(window, SAVE); openDialog(); return 0;
    case WM_RBUTTONUP: showHiddenMenu(); return 0;
  }
  return DefWindowProcW(window, message, first, second);
}

int wmain(void) {
  WNDCLASSW class = {.lpfnWndProc = onMessage, .lpszClassName = L"Editor", .hbrBackground = (HBRUSH)COLOR_WINDOW};
  RegisterClassW(&class);
  HMENU bar = CreateMenu();
  AppendMenuW(bar, MF_POPUP, (UINT_PTR)menuWith(L"Save as", SAVE), L"File");
  hidden = CreateWindowW(L"Editor", L"Icon", WS_POPUP, 0, 0, 1, 1, NULL, NULL, NULL, NULL);
  editor = CreateWindowW(L"Editor", L"New - Editor", WS_OVERLAPPEDWINDOW, 500, 300, 400, 300, NULL, bar, NULL, NULL);
  text = CreateWindowW(L"EDIT", L"", WS_CHILD | WS_VISIBLE | ES_MULTILINE, 10, 10, 300, 60, editor, NULL, NULL, NULL);
  list = CreateWindowW(L"COMBOBOX", L"", WS_CHILD | WS_VISIBLE | CBS_DROPDOWNLIST, 10, 80, 200, 100, editor, (HMENU)LIST, NULL, NULL);
  SendMessageW(list, CB_ADDSTRING, 0, (LPARAM)L"East");
  ShowWindow(editor, SW_SHOW);
  SetFocus(text);
  HACCEL keys = CreateAcceleratorTableW(&(ACCEL){FVIRTKEY | FCONTROL, 'S', SAVE}, 1);
  for (MSG message; GetMessageW(&message, NULL, 0, 0) > 0;) {
    if (message.hwnd == name && message.message == WM_KEYDOWN && message.wParam == VK_RETURN) closeDialog();
    else if (!TranslateAcceleratorW(editor, keys, &message)) {
      TranslateMessage(&message);
      DispatchMessageW(&message);
    }
  }
  return 0;
}
