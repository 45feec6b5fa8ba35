# wake-window
$ProgressPreference = 'SilentlyContinue'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
Add-Type -TypeDefinition @'
using System;
using System.Diagnostics;
using System.Runtime.InteropServices;
using System.Text;
using System.Threading;

namespace VQR_WK {
  public static class Windows {
    delegate bool Visit(IntPtr window, IntPtr unused);

    [DllImport("user32.dll")] static extern bool IsWindow(IntPtr window);
    [DllImport("user32.dll")] static extern bool IsWindowVisible(IntPtr window);
    [DllImport("user32.dll")] static extern bool IsIconic(IntPtr window);
    [DllImport("user32.dll")] static extern bool EnumWindows(Visit visit, IntPtr unused);
    [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetWindowText(IntPtr window, StringBuilder text, int size);
    [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetWindowTextLength(IntPtr window);
    [DllImport("user32.dll")] static extern bool ShowWindowAsync(IntPtr window, int command);
    [DllImport("user32.dll")] static extern bool SetForegroundWindow(IntPtr window);
    [DllImport("shcore.dll")] static extern int SetProcessDpiAwareness(int awareness);

    static IntPtr OfProcess(int id) {
      try { return Process.GetProcessById(id).MainWindowHandle; }
      catch (Exception) { return IntPtr.Zero; }
    }

    static IntPtr Titled(string wanted) {
      var found = IntPtr.Zero;
      EnumWindows(delegate(IntPtr window, IntPtr unused) {
        var length = GetWindowTextLength(window);
        if (length == 0 || !IsWindowVisible(window)) return true;
        var title = new StringBuilder(length + 1);
        GetWindowText(window, title, title.Capacity);
        var line = title.ToString().Replace('\r', ' ').Replace('\n', ' ');
        if (line.Trim().Contains(wanted)) found = window;
        return found == IntPtr.Zero;
      }, IntPtr.Zero);
      return found;
    }

    static IntPtr Find(string sign, string value) {
      switch (sign) {
        case "pid": return OfProcess(int.Parse(value));
        case "hwnd": return new IntPtr(long.Parse(value));
        default: return Titled(value);
      }
    }

    public static string Wake(string sign, string value) {
      try { SetProcessDpiAwareness(1); } catch (Exception) { }
      var window = Find(sign, value);
      if (!IsWindow(window)) return "WAKE_FAIL";
      // "Restore" would also shrink a maximised window.
      if (IsIconic(window)) ShowWindowAsync(window, 9);
      else if (!IsWindowVisible(window)) ShowWindowAsync(window, 5);
      SetForegroundWindow(window);
      Thread.Sleep(250);
      return "WAKE_OK";
    }
  }
}
'@
[VQR_WK.Windows]::Wake($env:VQR_SIGN, $env:VQR_VALUE)
