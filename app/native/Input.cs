using System;
using System.Linq;
using System.Runtime.InteropServices;
using System.Threading;

// Mouse and keyboard, as if a person used them. Places are physical pixels of the virtual desktop.
static class Input {
  [StructLayout(LayoutKind.Sequential)]
  struct MouseEvent {
    public int X, Y, Data;
    public uint Flags, Time;
    public IntPtr Extra;
  }

  [StructLayout(LayoutKind.Sequential)]
  struct KeyEvent {
    public ushort Key, Scan;
    public uint Flags, Time;
    public IntPtr Extra;
  }

  [StructLayout(LayoutKind.Explicit)]
  struct EitherEvent {
    [FieldOffset(0)]
    public MouseEvent Mouse;
    [FieldOffset(0)]
    public KeyEvent Key;
  }

  [StructLayout(LayoutKind.Sequential)]
  struct InputEvent {
    public uint Kind;
    public EitherEvent Event;
  }

  [DllImport("user32.dll")]
  static extern uint SendInput(int count, InputEvent[] events, int size);
  [DllImport("user32.dll")]
  static extern bool SetCursorPos(int x, int y);
  [DllImport("user32.dll")]
  static extern bool GetCursorPos(out ScreenPoint point);
  [DllImport("user32.dll")]
  static extern int GetSystemMetrics(int index);
  [DllImport("user32.dll")]
  static extern bool SetProcessDpiAwarenessContext(IntPtr context);
  [DllImport("shcore.dll")]
  static extern int SetProcessDpiAwareness(int awareness);

  const uint LeftDown = 2, RightDown = 8, KeyUp = 2, UnicodeKey = 4;
  const int ButtonsAreSwapped = 23, PerMonitorContext = -4, PerMonitor = 2;
  const ushort ControlKey = 0x11;

  // Held while a button is down, so that the process doesn't end in between and leave it pressed.
  public static readonly object Pressing = new object();

  static readonly Random random = new Random();

  // Without this, Windows tells and takes places as if no monitor were scaled.
  public static void UsePhysicalPixels() {
    try {
      SetProcessDpiAwarenessContext(new IntPtr(PerMonitorContext));
    } catch (EntryPointNotFoundException) {
      // Windows before 1703.
      SetProcessDpiAwareness(PerMonitor);
    }
  }

  static void Send(params InputEvent[] events) {
    if (SendInput(events.Length, events, Marshal.SizeOf(typeof(InputEvent))) != events.Length) {
      throw new InvalidOperationException("Windows refused the input");
    }
  }

  static InputEvent Key(ushort key, ushort scan, uint flags) {
    var input = new InputEvent { Kind = 1 };
    input.Event.Key = new KeyEvent { Key = key, Scan = scan, Flags = flags };
    return input;
  }

  static InputEvent Button(uint flags) {
    var input = new InputEvent();
    input.Event.Mouse.Flags = flags;
    return input;
  }

  // Windows means the buttons as they lie on the mouse, which left-handed people swap.
  static uint ButtonDown(bool isRight) {
    return isRight != (GetSystemMetrics(ButtonsAreSwapped) != 0) ? RightDown : LeftDown;
  }

  public static ScreenPoint Cursor() {
    ScreenPoint point;
    GetCursorPos(out point);
    return point;
  }

  public static void Move(int x, int y) {
    if (!SetCursorPos(x, y)) throw new InvalidOperationException("The pointer can't be moved");
  }

  // The button is left, right, double, or move for none.
  public static void Click(int x, int y, string button) {
    Move(x, y);
    if (button == "move") return;
    uint down = ButtonDown(button == "right"), up = down * 2;
    Send(Button(down), Button(up));
    if (button == "double") Send(Button(down), Button(up));
  }

  // Goes from one point to the other as a hand does: in a slight bow, fast in the middle, slower at both ends.
  public static void Drag(int fromX, int fromY, int toX, int toY, bool isRight) {
    uint down = ButtonDown(isRight), up = down * 2;
    double width = toX - fromX, height = toY - fromY;
    double bow = (random.NextDouble() - 0.5) * 0.2;
    int steps = Math.Max(10, Math.Min(40, (int)Math.Sqrt(width * width + height * height) / 15));
    Move(fromX, fromY);
    lock (Pressing) {
      Send(Button(down));
      try {
        for (int step = 1; step <= steps; step++) {
          double way = (1 - Math.Cos(Math.PI * step / steps)) / 2, aside = bow * Math.Sin(Math.PI * way);
          Thread.Sleep(10);
          double x = fromX + width * way - height * aside, y = fromY + height * way + width * aside;
          Move((int)Math.Round(x), (int)Math.Round(y));
        }
        // Whatever lies below needs a moment to see what is held over it.
        Thread.Sleep(50);
      } finally {
        Send(Button(up));
      }
    }
  }

  // Both halves of a character beyond the basic plane go down before they come up.
  public static void Type(string character) {
    Send(character.Select(half => Key(0, half, UnicodeKey))
      .Concat(character.Reverse().Select(half => Key(0, half, UnicodeKey | KeyUp)))
      .ToArray());
  }

  public static void PressWithControl(char key) {
    Send(Key(ControlKey, 0, 0), Key(key, 0, 0), Key(key, 0, KeyUp), Key(ControlKey, 0, KeyUp));
  }
}
