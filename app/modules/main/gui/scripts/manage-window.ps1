# manage-window
$ProgressPreference = 'SilentlyContinue'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
Add-Type -TypeDefinition @'
using System;
using System.Diagnostics;
using System.Runtime.InteropServices;
using System.Text;

public static class VQR_WM {
  delegate bool Visit(IntPtr window, IntPtr unused);

  [DllImport("user32.dll")] static extern bool EnumWindows(Visit visit, IntPtr unused);
  [DllImport("user32.dll")] static extern bool IsWindow(IntPtr window);
  [DllImport("user32.dll")] static extern bool IsWindowVisible(IntPtr window);
  [DllImport("user32.dll")] static extern bool IsIconic(IntPtr window);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetWindowText(IntPtr window, StringBuilder text, int size);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetWindowTextLength(IntPtr window);
  [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, out uint process);
  [DllImport("user32.dll")] static extern IntPtr GetForegroundWindow();
  [DllImport("user32.dll")] static extern IntPtr GetAncestor(IntPtr window, uint relation);
  [DllImport("user32.dll")] static extern bool ShowWindowAsync(IntPtr window, int command);
  [DllImport("user32.dll")] static extern bool SetForegroundWindow(IntPtr window);
  [DllImport("user32.dll")] static extern bool SetWindowPos(IntPtr window, IntPtr after, int x, int y, int width, int height, uint flags);
  [DllImport("shcore.dll")] static extern int SetProcessDpiAwareness(int awareness);

  const uint KeepSizeAndPlace = 0x1 | 0x2, KeepOrder = 0x4, DontActivate = 0x10, DontWait = 0x4000;

  static IntPtr Handle(string text) { return new IntPtr(long.Parse(text)); }

  static string OnOneLine(string text) { return text.Replace('\r', ' ').Replace('\n', ' '); }

  static string TitleOf(IntPtr window, int size) {
    var title = new StringBuilder(size);
    GetWindowText(window, title, size);
    return OnOneLine(title.ToString()).Trim();
  }

  static string NameOf(uint process) {
    try { return OnOneLine(Process.GetProcessById((int)process).ProcessName).Replace('\t', ' '); }
    catch (Exception) { return ""; }
  }

  // By the handle, if there is one, else by a part of the title.
  public static string Find(string handle, string wanted) {
    var found = "";
    EnumWindows(delegate(IntPtr window, IntPtr unused) {
      if (!IsWindowVisible(window)) return true;
      var title = TitleOf(window, GetWindowTextLength(window) + 1);
      var number = window.ToInt64().ToString();
      if (title == "" || !(handle != "" ? number == handle : title.Contains(wanted))) return true;
      uint process;
      GetWindowThreadProcessId(window, out process);
      found = string.Join("\t", number, process.ToString(), NameOf(process), title);
      return false;
    }, IntPtr.Zero);
    return found;
  }

  public static string Focus(string handle) {
    var window = Handle(handle);
    if (!IsWindow(window)) return "";
    // "Restore" would also shrink a maximised window.
    if (IsIconic(window)) ShowWindowAsync(window, 9);
    else if (!IsWindowVisible(window)) ShowWindowAsync(window, 5);
    SetWindowPos(window, IntPtr.Zero, 0, 0, 0, 0, KeepSizeAndPlace | DontActivate | DontWait);
    SetForegroundWindow(window);
    return "OK";
  }

  public static string Show(string handle, int command) {
    ShowWindowAsync(Handle(handle), command);
    return "OK";
  }

  public static string Move(string handle, string place) {
    var sides = Array.ConvertAll(place.Split(','), int.Parse);
    try { SetProcessDpiAwareness(2); }
    catch (Exception) { try { SetProcessDpiAwareness(1); } catch (Exception) { } }
    SetWindowPos(Handle(handle), IntPtr.Zero, sides[0], sides[1], sides[2], sides[3], KeepOrder | DontActivate | DontWait);
    return "OK";
  }

  // With the window that a dialog and all its dialogs belong to.
  public static string Foreground() {
    var window = GetForegroundWindow();
    return string.Join("\t", window.ToInt64(), GetAncestor(window, 3).ToInt64(), TitleOf(window, 512));
  }
}
'@
switch ($env:VQR_ACTION) {
  'find' { [VQR_WM]::Find($env:VQR_HWND, $env:VQR_TITLE) }
  'focus' { [VQR_WM]::Focus($env:VQR_HWND) }
  'show' { [VQR_WM]::Show($env:VQR_HWND, $env:VQR_COMMAND) }
  'move' { [VQR_WM]::Move($env:VQR_HWND, $env:VQR_PLACE) }
  'foreground' { [VQR_WM]::Foreground() }
}
