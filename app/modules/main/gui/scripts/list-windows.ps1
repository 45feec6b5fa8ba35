# list-windows
$ProgressPreference = 'SilentlyContinue'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
Add-Type -TypeDefinition @'
using System;
using System.Runtime.InteropServices;
using System.Text;

public static class VQR_WT2 {
  delegate bool Visit(IntPtr window, IntPtr unused);
  struct Edges { public int Left, Top, Right, Bottom; }

  [DllImport("user32.dll")] static extern bool EnumWindows(Visit visit, IntPtr unused);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetWindowText(IntPtr window, StringBuilder text, int size);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetClassName(IntPtr window, StringBuilder text, int size);
  [DllImport("user32.dll")] static extern bool IsWindowVisible(IntPtr window);
  [DllImport("user32.dll")] static extern bool IsIconic(IntPtr window);
  [DllImport("user32.dll")] static extern bool GetWindowRect(IntPtr window, out Edges edges);
  [DllImport("user32.dll")] static extern IntPtr GetForegroundWindow();
  [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, out uint process);
  [DllImport("shcore.dll")] static extern int SetProcessDpiAwareness(int awareness);

  // Otherwise rectangles come in the pixels of a display without scaling.
  static void UsePhysicalPixels() {
    try { SetProcessDpiAwareness(2); }
    catch (Exception) { try { SetProcessDpiAwareness(1); } catch (Exception) { } }
  }

  static string OnOneLine(StringBuilder text) {
    return text.ToString().Replace('\r', ' ').Replace('\n', ' ');
  }

  static string Describe(IntPtr window, IntPtr foreground) {
    var title = new StringBuilder(512);
    var name = new StringBuilder(256);
    uint process;
    Edges edges;
    GetWindowText(window, title, title.Capacity);
    GetClassName(window, name, name.Capacity);
    GetWindowThreadProcessId(window, out process);
    GetWindowRect(window, out edges);
    return string.Join("|", new object[] {
      window.ToInt64(), OnOneLine(title), OnOneLine(name), process,
      edges.Left, edges.Top, edges.Right - edges.Left, edges.Bottom - edges.Top,
      IsIconic(window) ? 1 : 0, window == foreground ? 1 : 0
    });
  }

  // The visible windows, or a single one, hidden or not.
  public static string List(string wanted) {
    UsePhysicalPixels();
    var foreground = GetForegroundWindow();
    var lines = new StringBuilder();
    EnumWindows(delegate(IntPtr window, IntPtr unused) {
      var isListed = string.IsNullOrEmpty(wanted) ? IsWindowVisible(window) : window.ToInt64().ToString() == wanted;
      if (isListed) lines.Append(Describe(window, foreground)).Append('\n');
      return true;
    }, IntPtr.Zero);
    return lines.ToString();
  }
}
'@
[VQR_WT2]::List($env:VQR_HWND)
