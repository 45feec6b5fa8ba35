using System;
using System.Collections.Concurrent;
using System.Collections.Generic;
using System.IO;
using System.Runtime.InteropServices;
using System.Text;
using System.Threading;

// Tells of every use of mouse and keyboard on the whole desktop, one line each, until its input ends. While the program
// shows a menu it keeps that menu's keys to itself.
public static class Hook {
  delegate IntPtr OnInput(int code, IntPtr message, IntPtr data);

  [StructLayout(LayoutKind.Sequential)]
  struct MouseData {
    public ScreenPoint Point;
    public int Data, Flags, Time;
    public IntPtr Extra;
  }

  [StructLayout(LayoutKind.Sequential)]
  struct KeyData {
    public int Key, Scan, Flags, Time;
    public IntPtr Extra;
  }

  [StructLayout(LayoutKind.Sequential)]
  struct WindowMessage {
    public IntPtr Window;
    public uint Id;
    public IntPtr First, Second;
    public uint Time;
    public ScreenPoint Point;
    public uint Reserved;
  }

  [DllImport("user32.dll")]
  static extern IntPtr SetWindowsHookEx(int kind, OnInput callback, IntPtr module, uint thread);
  [DllImport("user32.dll")]
  static extern IntPtr CallNextHookEx(IntPtr hook, int code, IntPtr message, IntPtr data);
  [DllImport("user32.dll")]
  static extern int GetMessage(out WindowMessage message, IntPtr window, uint first, uint last);
  [DllImport("user32.dll")]
  static extern short GetAsyncKeyState(int key);
  [DllImport("user32.dll")]
  static extern short GetKeyState(int key);
  [DllImport("user32.dll")]
  static extern int GetDoubleClickTime();
  [DllImport("user32.dll")]
  static extern int GetSystemMetrics(int index);
  [DllImport("user32.dll")]
  static extern IntPtr GetForegroundWindow();
  [DllImport("user32.dll")]
  static extern uint GetWindowThreadProcessId(IntPtr window, IntPtr unused);
  [DllImport("user32.dll")]
  static extern IntPtr GetKeyboardLayout(uint thread);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)]
  static extern int ToUnicodeEx(
    int key, int scan, byte[] keys, StringBuilder text, int size, uint flags, IntPtr layout);
  [DllImport("kernel32.dll", CharSet = CharSet.Unicode)]
  static extern IntPtr GetModuleHandle(string name);

  const int KeyboardHook = 13, MouseHook = 14;
  const int MouseMoved = 0x200, KeyDown = 0x100, SystemKeyDown = 0x104;
  const int Shift = 0x10, Control = 0x11, Alt = 0x12, CapsLock = 0x14, Packet = 0xE7;
  const int DoubleClickWidth = 36, DoubleClickHeight = 37;
  // Else a translated key would count as typed, and a waiting accent would be lost.
  const uint KeepKeyboardState = 4;

  static readonly Dictionary<int, string> buttons = new Dictionary<int, string> {
    { 0x201, "left" }, { 0x204, "right" }, { 0x207, "middle" }, { 0x20B, "side" },
  };
  // Escape, Enter and the arrows.
  static readonly HashSet<int> menuKeys = new HashSet<int> { 27, 13, 37, 38, 39, 40 };
  static readonly string menuFlag =
    Path.Combine(Environment.GetEnvironmentVariable("VQR_RPA_FLAG_DIR") ?? ".", ".rpa_menu_open.flag");

  // Windows holds every input back until the hook returns, so another thread writes the lines.
  static readonly BlockingCollection<string> lines = new BlockingCollection<string>();
  static readonly OnInput onMouse = OnMouse, onKey = OnKey;
  static readonly HashSet<int> swallowed = new HashSet<int>();
  static MouseData lastClick;
  static int lastButton;

  public static int Main(string[] arguments) {
    Program.EndWithParent();
    Input.UsePhysicalPixels();
    new Thread(WriteLines) { IsBackground = true }.Start();
    new Thread(EndWithInput) { IsBackground = true }.Start();
    IntPtr module = GetModuleHandle(null);
    if (SetWindowsHookEx(MouseHook, onMouse, module, 0) == IntPtr.Zero) return 1;
    if (SetWindowsHookEx(KeyboardHook, onKey, module, 0) == IntPtr.Zero) return 1;
    lines.Add("HOOK_READY");
    WindowMessage message;
    while (GetMessage(out message, IntPtr.Zero, 0, 0) > 0) { }
    return 0;
  }

  static void EndWithInput() {
    while (Program.In.ReadLine() != null) { }
    Environment.Exit(0);
  }

  // Where the reader is slow, only the last of several moves counts.
  static void WriteLines() {
    foreach (string first in lines.GetConsumingEnumerable()) {
      string line = first, next;
      while (lines.TryTake(out next)) {
        if (!line.StartsWith("MOVE|") || !next.StartsWith("MOVE|")) Program.Out.WriteLine(line);
        line = next;
      }
      Program.Out.WriteLine(line);
    }
  }

  static IntPtr OnMouse(int code, IntPtr message, IntPtr data) {
    if (code >= 0) {
      var mouse = (MouseData)Marshal.PtrToStructure(data, typeof(MouseData));
      string place = mouse.Point.X + "," + mouse.Point.Y, button;
      if ((int)message == MouseMoved) {
        lines.Add("MOVE|" + place);
      } else if (buttons.TryGetValue((int)message, out button)) {
        string isDouble = Word(IsDoubleClick((int)message, mouse));
        lines.Add(string.Join("|", "MOUSE", button, place, isDouble, Word(IsDown(Shift))));
      }
    }
    return CallNextHookEx(IntPtr.Zero, code, message, data);
  }

  static bool IsDoubleClick(int button, MouseData click) {
    bool isDouble = button == lastButton
      && click.Time - lastClick.Time <= GetDoubleClickTime()
      && Math.Abs(click.Point.X - lastClick.Point.X) <= GetSystemMetrics(DoubleClickWidth) / 2
      && Math.Abs(click.Point.Y - lastClick.Point.Y) <= GetSystemMetrics(DoubleClickHeight) / 2;
    lastClick = click;
    // A third click begins anew.
    lastButton = isDouble ? 0 : button;
    return isDouble;
  }

  static IntPtr OnKey(int code, IntPtr message, IntPtr data) {
    if (code >= 0) {
      var key = (KeyData)Marshal.PtrToStructure(data, typeof(KeyData));
      bool isDown = (int)message == KeyDown || (int)message == SystemKeyDown;
      Report(key, isDown);
      if (menuKeys.Contains(key.Key) && IsForMenu(key.Key, isDown)) return new IntPtr(1);
    }
    return CallNextHookEx(IntPtr.Zero, code, message, data);
  }

  // The other program gets either both the press and the release of a key or neither.
  static bool IsForMenu(int key, bool isDown) {
    if (!isDown) return swallowed.Remove(key);
    if (File.Exists(menuFlag)) swallowed.Add(key);
    return swallowed.Contains(key);
  }

  static void Report(KeyData key, bool isDown) {
    string modifier = key.Key == Shift || key.Key == 0xA0 || key.Key == 0xA1 ? "SHIFT"
      : key.Key == Control || key.Key == 0xA2 || key.Key == 0xA3 ? "CTRL" : null;
    if (modifier == null) {
      if (!isDown) return;
      lines.Add("KEY|" + key.Key);
      string text = TextOf(key);
      if (text != "") lines.Add("CHAR|" + text);
    } else if (!isDown) {
      lines.Add(modifier + "|up");
    } else if (!IsDown(key.Key)) {
      // Windows notes a key as down after this: one that is down already repeats itself.
      ScreenPoint cursor = Input.Cursor();
      lines.Add(modifier == "CTRL" ? "CTRL|down|" + cursor.X + "|" + cursor.Y : "SHIFT|down");
    }
  }

  // What the key types in the program that gets it; empty for one that types nothing.
  static string TextOf(KeyData key) {
    var text = new StringBuilder(8);
    if (key.Key == Packet) {
      text.Append((char)key.Scan);
    } else {
      if (IsDown(Control) != IsDown(Alt)) return "";
      var keys = new byte[256];
      foreach (int modifier in new[] { Shift, Control, Alt }) if (IsDown(modifier)) keys[modifier] = 0x80;
      keys[CapsLock] = (byte)(GetKeyState(CapsLock) & 1);
      IntPtr layout = GetKeyboardLayout(GetWindowThreadProcessId(GetForegroundWindow(), IntPtr.Zero));
      if (ToUnicodeEx(key.Key, key.Scan, keys, text, text.Capacity, KeepKeyboardState, layout) <= 0) return "";
    }
    return char.IsControl(text[0]) ? "" : text.ToString();
  }

  static bool IsDown(int key) {
    return GetAsyncKeyState(key) < 0;
  }

  static string Word(bool value) {
    return value ? "true" : "false";
  }
}
