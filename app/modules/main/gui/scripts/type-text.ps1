# type-text
$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
Add-Type -TypeDefinition @'
using System;
using System.Diagnostics;
using System.Runtime.InteropServices;
using System.Threading;

public static class VQR_TYPE {
  struct KeyEvent {
    public ushort Key, Scan;
    public uint Flags, Time;
    public IntPtr Extra;
  }

  // As large as Windows' own, in which a mouse event has room too.
  struct InputEvent {
    public uint Kind;
    public KeyEvent Event;
    public int Unused, Unused2;
  }

  [DllImport("user32.dll")] static extern uint SendInput(int count, InputEvent[] events, int size);
  [DllImport("user32.dll")] static extern IntPtr GetForegroundWindow();
  [DllImport("user32.dll")] static extern IntPtr GetWindow(IntPtr window, uint relation);
  [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, out uint process);

  const uint Keyboard = 1, KeyUp = 2, UnicodeKey = 4, Owner = 4;

  static void Send(char unit, uint flags) {
    var input = new InputEvent { Kind = Keyboard, Event = new KeyEvent { Scan = unit, Flags = UnicodeKey | flags } };
    if (SendInput(1, new[] { input }, Marshal.SizeOf(typeof(InputEvent))) == 0) {
      throw new InvalidOperationException("Windows refused the input");
    }
  }

  // Unlike an encoding, it keeps half a character as it is.
  static string Decode(string encoded) {
    var bytes = Convert.FromBase64String(encoded);
    var units = new char[bytes.Length / 2];
    Buffer.BlockCopy(bytes, 0, units, 0, bytes.Length);
    return new string(units);
  }

  // Both halves of a character beyond the basic plane go down before they come up.
  static void TypeCharacter(string character) {
    foreach (var unit in character) Send(unit, 0);
    for (int at = character.Length - 1; at >= 0; at--) Send(character[at], KeyUp);
  }

  static string ProgramOf(IntPtr window) {
    uint process;
    GetWindowThreadProcessId(window, out process);
    try { return Process.GetProcessById((int)process).ProcessName; }
    catch (ArgumentException) { return ""; }
  }

  // Into the wanted window, a dialog of its own, or the search that Windows opens for whoever types into its Start menu.
  static bool MayType(IntPtr wanted) {
    var front = GetForegroundWindow();
    // While one window gives way to another, none is in front for a moment.
    for (int tries = 0; front == IntPtr.Zero && tries < 10; tries++) {
      Thread.Sleep(20);
      front = GetForegroundWindow();
    }
    for (var window = front; window != IntPtr.Zero; window = GetWindow(window, Owner)) {
      if (window == wanted) return true;
    }
    return IsOne(ProgramOf(wanted), "StartMenuExperienceHost", "ShellExperienceHost")
      && IsOne(ProgramOf(front), "SearchHost", "SearchApp", "SearchUI");
  }

  static bool IsOne(string name, params string[] names) { return Array.IndexOf(names, name) >= 0; }

  // Answers how much was typed. It ends with the program that wants the text, else it would type on into any window.
  public static int Type(string encoded, int program, string handle) {
    // Handles have 32 bits that count; some write the highest as a sign, others don't.
    var wanted = string.IsNullOrEmpty(handle) ? IntPtr.Zero : new IntPtr(unchecked((int)long.Parse(handle)));
    var text = Decode(encoded);
    var owner = Process.GetProcessById(program);
    var random = new Random();
    Thread.Sleep(random.Next(200, 800));
    int at = 0, typed = 0, burst = random.Next(6, 14);
    while (at < text.Length && !owner.HasExited && (wanted == IntPtr.Zero || MayType(wanted))) {
      int length = char.IsSurrogatePair(text, at) ? 2 : 1;
      TypeCharacter(text.Substring(at, length));
      at += length;
      Thread.Sleep(random.Next(30, 110));
      if (++typed < burst) continue;
      Thread.Sleep(random.Next(150, 600));
      typed = 0;
      burst = random.Next(6, 14);
    }
    return at;
  }
}
'@ -IgnoreWarnings -WarningAction SilentlyContinue
$typed = [VQR_TYPE]::Type($env:VQR_TEXT, $env:VQR_PROGRAM, $env:VQR_WINDOW)
$typed
if ($typed -lt [Convert]::FromBase64String($env:VQR_TEXT).Length / 2) { exit 20 }
