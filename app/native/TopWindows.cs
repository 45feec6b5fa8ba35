using System;
using System.Collections.Generic;
using System.Linq;
using System.Runtime.InteropServices;
using System.Text;
using System.Text.RegularExpressions;
using System.Threading;

// Sides in physical pixels of the virtual desktop.
[StructLayout(LayoutKind.Sequential)]
struct Edges {
  public int Left, Top, Right, Bottom;

  public int Width { get { return Right - Left; } }
  public int Height { get { return Bottom - Top; } }
  public bool IsEmpty { get { return Width <= 0 || Height <= 0; } }
  public int CenterX { get { return Left + Width / 2; } }
  public int CenterY { get { return Top + Height / 2; } }
}

// The top-level windows of the desktop.
static class TopWindows {
  delegate bool OnWindow(IntPtr window, IntPtr unused);

  [DllImport("user32.dll")]
  static extern bool EnumWindows(OnWindow callback, IntPtr unused);
  [DllImport("user32.dll")]
  static extern bool IsWindowVisible(IntPtr window);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)]
  static extern int InternalGetWindowText(IntPtr window, StringBuilder text, int size);
  [DllImport("user32.dll")]
  static extern bool GetWindowRect(IntPtr window, out Edges edges);
  [DllImport("user32.dll")]
  static extern bool SetForegroundWindow(IntPtr window);
  [DllImport("user32.dll")]
  static extern uint GetWindowThreadProcessId(IntPtr window, out int process);
  [DllImport("user32.dll")]
  static extern IntPtr WindowFromPoint(ScreenPoint point);
  [DllImport("user32.dll")]
  static extern IntPtr GetAncestor(IntPtr window, int kind);
  [DllImport("user32.dll")]
  static extern IntPtr GetForegroundWindow();
  [DllImport("user32.dll")]
  static extern IntPtr GetWindow(IntPtr window, int relation);
  [DllImport("user32.dll")]
  static extern bool IsIconic(IntPtr window);
  [DllImport("user32.dll")]
  static extern bool IsHungAppWindow(IntPtr window);
  [DllImport("dwmapi.dll")]
  static extern int DwmGetWindowAttribute(IntPtr window, int attribute, out int value, int size);

  const int Cloaked = 14, RootWindow = 2, Owner = 4, MaxTitleLength = 512, SettleMs = 200;

  // From front to back.
  public static List<IntPtr> Visible() {
    var windows = new List<IntPtr>();
    OnWindow note = (window, unused) => {
      if (IsWindowVisible(window)) windows.Add(window);
      return true;
    };
    EnumWindows(note, IntPtr.Zero);
    return windows;
  }

  // Handles have 32 bits that count; some write the highest as a sign, others don't.
  public static IntPtr FromText(string handle) {
    return new IntPtr(unchecked((int)long.Parse(handle)));
  }

  // The controls of a minimised window are nowhere, and a window that hangs would keep whoever asks it waiting. So would
  // one that counts as visible but isn't shown: a sleeping Store app, or one on another virtual desktop.
  public static bool CanBeAsked(IntPtr window) {
    int cloaked;
    DwmGetWindowAttribute(window, Cloaked, out cloaked, sizeof(int));
    return cloaked == 0 && !IsIconic(window) && !IsHungAppWindow(window);
  }

  // On one line, as the program knows it. Unlike GetWindowText this never waits for a program that hangs.
  public static string TitleOf(IntPtr window) {
    var title = new StringBuilder(MaxTitleLength);
    InternalGetWindowText(window, title, MaxTitleLength);
    return title.ToString().Replace('\r', ' ').Replace('\n', ' ');
  }

  public static int ProcessOf(IntPtr window) {
    int process;
    GetWindowThreadProcessId(window, out process);
    return process;
  }

  // While one window gives way to another, none is in front for a moment.
  public static IntPtr InFront() {
    IntPtr window = GetForegroundWindow();
    for (int tries = 0; window == IntPtr.Zero && tries < 10; tries++) {
      Thread.Sleep(20);
      window = GetForegroundWindow();
    }
    return window;
  }

  // Whether it is the window itself, or a dialog of its own or of one of its dialogs.
  public static bool BelongsTo(IntPtr window, IntPtr owner) {
    while (window != IntPtr.Zero && window != owner) window = GetWindow(window, Owner);
    return window != IntPtr.Zero;
  }

  public static IntPtr At(ScreenPoint point) {
    return GetAncestor(WindowFromPoint(point), RootWindow);
  }

  public static Edges EdgesOf(IntPtr window) {
    Edges edges;
    GetWindowRect(window, out edges);
    return edges;
  }

  // Those with exactly this title. Where there is none, those whose title begins with it, whatever the count of unread
  // messages behind it: "Chat (2)" finds "Chat (5)".
  public static List<IntPtr> Titled(string title) {
    List<IntPtr> visible = Visible();
    List<IntPtr> exact = visible.Where(window => TitleOf(window) == title).ToList();
    string beginning = Regex.Replace(title, @"\s*[(\uFF08]\d+\+?[)\uFF09]\s*$", "");
    if (exact.Count > 0 || beginning == "") return exact;
    return visible.Where(window => TitleOf(window).StartsWith(beginning, StringComparison.Ordinal)).ToList();
  }

  // Brings the window to the front and answers where it lies; false when there is none.
  public static bool BringUp(IntPtr window, out Edges edges) {
    if (!GetWindowRect(window, out edges)) return false;
    SetForegroundWindow(window);
    Thread.Sleep(SettleMs);
    return GetWindowRect(window, out edges);
  }
}
