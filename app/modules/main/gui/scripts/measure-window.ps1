# measure-window
$ProgressPreference = 'SilentlyContinue'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
Add-Type -TypeDefinition @'
using System;
using System.Runtime.InteropServices;
using System.Text;

namespace VQR_MW {
  public struct Edges { public int Left, Top, Right, Bottom; }
  public struct Place { public int X, Y; }

  public static class Windows {
    [DllImport("user32.dll")] static extern IntPtr GetForegroundWindow();
    [DllImport("user32.dll")] static extern IntPtr WindowFromPoint(Place place);
    [DllImport("user32.dll")] static extern IntPtr GetAncestor(IntPtr window, uint relation);
    [DllImport("user32.dll")] static extern bool GetWindowRect(IntPtr window, out Edges edges);
    [DllImport("user32.dll")] static extern int GetWindowTextLength(IntPtr window);
    [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetWindowText(IntPtr window, StringBuilder text, int size);
    [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, out uint process);
    [DllImport("shcore.dll")] static extern int SetProcessDpiAwareness(int awareness);

    static IntPtr At(string place) {
      var sides = Array.ConvertAll(place.Split(','), int.Parse);
      IntPtr window = WindowFromPoint(new Place { X = sides[0], Y = sides[1] }), top = GetAncestor(window, 2);
      return top == IntPtr.Zero ? window : top;
    }

    // The window at a place, else the one in front.
    public static string Measure(string place) {
      try { SetProcessDpiAwareness(2); }
      catch (Exception) { try { SetProcessDpiAwareness(1); } catch (Exception) { } }
      var window = string.IsNullOrEmpty(place) ? GetForegroundWindow() : At(place);
      Edges edges;
      uint process;
      GetWindowRect(window, out edges);
      GetWindowThreadProcessId(window, out process);
      var title = new StringBuilder(GetWindowTextLength(window) + 1);
      GetWindowText(window, title, title.Capacity);
      var line = title.ToString().Replace('\r', ' ').Replace('\n', ' ');
      return string.Join(",", window.ToInt64(), process, edges.Left, edges.Top, edges.Right, edges.Bottom, line);
    }
  }
}
'@
[VQR_MW.Windows]::Measure($env:VQR_PLACE)
