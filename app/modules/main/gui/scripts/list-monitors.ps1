# list-monitors
$ProgressPreference = 'SilentlyContinue'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
Add-Type -AssemblyName System.Windows.Forms
Add-Type -TypeDefinition @'
using System;
using System.Runtime.InteropServices;

public static class VQR_MON {
  [DllImport("shcore.dll")] static extern int SetProcessDpiAwareness(int awareness);

  public static void UsePhysicalPixels() {
    try { SetProcessDpiAwareness(2); }
    catch (Exception) { try { SetProcessDpiAwareness(1); } catch (Exception) { } }
  }
}
'@
[VQR_MON]::UsePhysicalPixels()
foreach ($screen in [System.Windows.Forms.Screen]::AllScreens) {
  $place = $screen.Bounds
  $screen.DeviceName, $place.X, $place.Y, $place.Width, $place.Height, $screen.Primary -join '|'
}
