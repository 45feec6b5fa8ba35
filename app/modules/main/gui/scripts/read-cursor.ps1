# read-cursor
$ProgressPreference = 'SilentlyContinue'
Add-Type -TypeDefinition @'
using System;
using System.Runtime.InteropServices;

namespace VQR_CP {
  public struct Place { public int X, Y; }

  public static class Cursor {
    [DllImport("user32.dll")] static extern bool GetCursorPos(out Place place);
    [DllImport("shcore.dll")] static extern int SetProcessDpiAwareness(int awareness);

    public static string Read() {
      try { SetProcessDpiAwareness(2); }
      catch (Exception) { try { SetProcessDpiAwareness(1); } catch (Exception) { } }
      Place place;
      return GetCursorPos(out place) ? place.X + "," + place.Y : "";
    }
  }
}
'@
[VQR_CP.Cursor]::Read()
