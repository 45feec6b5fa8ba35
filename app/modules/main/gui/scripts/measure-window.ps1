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
    [DllImport("user32.dll")] static extern IntPtr GetWindow(IntPtr window, uint relation);
    [DllImport("user32.dll")] static extern bool IsWindowEnabled(IntPtr window);
    [DllImport("user32.dll")] static extern bool GetWindowRect(IntPtr window, out Edges edges);
    [DllImport("user32.dll")] static extern int GetWindowTextLength(IntPtr window);
    [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetWindowText(IntPtr window, StringBuilder text, int size);
    [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetClassName(IntPtr window, StringBuilder name, int size);
    [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, out uint process);
    [DllImport("shcore.dll")] static extern int SetProcessDpiAwareness(int awareness);

    static IntPtr At(string place) {
      var sides = Array.ConvertAll(place.Split(','), int.Parse);
      IntPtr window = WindowFromPoint(new Place { X = sides[0], Y = sides[1] }), top = GetAncestor(window, 2);
      return top == IntPtr.Zero ? window : top;
    }

    static string OwnersOf(IntPtr window) {
      IntPtr owner = GetWindow(window, 4);
      return owner == IntPtr.Zero ? "" : owner.ToInt64() + " " + OwnersOf(owner);
    }

    static string Describe(IntPtr window) {
      Edges edges;
      uint process;
      GetWindowRect(window, out edges);
      GetWindowThreadProcessId(window, out process);
      var isBlocked = window != IntPtr.Zero && !IsWindowEnabled(window);
      var dialog = isBlocked ? GetWindow(window, 6) : IntPtr.Zero;
      var name = new StringBuilder(256);
      GetClassName(window, name, name.Capacity);
      var title = new StringBuilder(GetWindowTextLength(window) + 1);
      GetWindowText(window, title, title.Capacity);
      return string.Join(",", new object[] {
        window.ToInt64(), process, edges.Left, edges.Top, edges.Right, edges.Bottom,
        (isBlocked && dialog == IntPtr.Zero ? window : dialog).ToInt64(), OwnersOf(window).Trim(), OnOneLine(name).Replace(',', ' '), OnOneLine(title)
      });
    }

    static string OnOneLine(StringBuilder text) { return text.ToString().Replace('\r', ' ').Replace('\n', ' '); }

    // The windows at some places, else the one in front, each on a line.
    public static string Measure(string places) {
      try { SetProcessDpiAwareness(2); }
      catch (Exception) { try { SetProcessDpiAwareness(1); } catch (Exception) { } }
      if (string.IsNullOrEmpty(places)) return Describe(GetForegroundWindow());
      return string.Join("\n", Array.ConvertAll(places.Split(' '), place => Describe(At(place))));
    }
  }
}
'@
[VQR_MW.Windows]::Measure($env:VQR_PLACES)
