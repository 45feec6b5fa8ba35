# find-window
$ProgressPreference = 'SilentlyContinue'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
Add-Type -TypeDefinition @'
using System;
using System.Runtime.InteropServices;
using System.Threading;

namespace VQR_RP {
  struct Edges { public int Left, Top, Right, Bottom; }

  public static class Windows {
    [DllImport("user32.dll")] static extern bool IsWindow(IntPtr window);
    [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern IntPtr FindWindow(string className, string title);
    [DllImport("user32.dll")] static extern bool SetForegroundWindow(IntPtr window);
    [DllImport("user32.dll")] static extern bool GetWindowRect(IntPtr window, out Edges edges);
    [DllImport("shcore.dll")] static extern int SetProcessDpiAwareness(int awareness);

    // Brings the window to the front and answers where it lies.
    public static string Find(string sign, string value) {
      try { SetProcessDpiAwareness(1); } catch (Exception) { }
      var window = sign == "hwnd" ? new IntPtr(long.Parse(value)) : FindWindow(null, value);
      if (!IsWindow(window)) return "";
      SetForegroundWindow(window);
      Thread.Sleep(200);
      Edges edges;
      if (!GetWindowRect(window, out edges)) return "";
      return string.Join(",", edges.Left, edges.Top, edges.Right, edges.Bottom);
    }
  }
}
'@
[VQR_RP.Windows]::Find($env:VQR_SIGN, $env:VQR_VALUE)
