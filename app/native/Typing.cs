using System;
using System.Collections.Generic;
using System.Diagnostics;
using System.Globalization;
using System.Linq;
using System.Runtime.InteropServices;
using System.Threading;

// Puts the text of its input where the keyboard focus is: `--paste [window]` at once, if that window is in front, and
// `--humanized [window]` character by character, for as long as it is. It then tells how much of the text it has typed.
public static class Typing {
  [DllImport("user32.dll", CharSet = CharSet.Unicode)]
  static extern IntPtr CreateWindowEx(
    uint extended, string className, string title, uint style, int x, int y, int width, int height,
    IntPtr parent, IntPtr menu, IntPtr module, IntPtr data);
  [DllImport("user32.dll")]
  static extern bool OpenClipboard(IntPtr window);
  [DllImport("user32.dll")]
  static extern bool EmptyClipboard();
  [DllImport("user32.dll")]
  static extern IntPtr SetClipboardData(int format, IntPtr memory);
  [DllImport("user32.dll")]
  static extern bool CloseClipboard();

  const int UnicodeText = 13, MessagesOnly = -3;
  // The program that pastes takes the text in its own time.
  const int PastingMs = 200;
  // A long text is typed faster, so that it ends before whoever waits for it gives up.
  const int PauseMs = 70, LongestMs = 60000;
  const int LostWindow = 20;

  // Whoever types into the first goes on in the second, which Windows then opens.
  static readonly string[] startMenus = { "StartMenuExperienceHost", "ShellExperienceHost" };
  static readonly string[] searches = { "SearchHost", "SearchApp", "SearchUI" };

  public static int Main(string[] arguments) {
    Program.EndWithParent();
    try {
      string text = Program.In.ReadToEnd();
      IntPtr window = arguments.Length > 1 ? TopWindows.FromText(arguments[1]) : IntPtr.Zero;
      if (arguments[0] == "--paste") return Paste(text, window) ? 0 : LostWindow;
      int typed = TypeLikeAPerson(text, window);
      Program.Out.WriteLine(typed);
      return typed == text.Length ? 0 : LostWindow;
    } catch (Exception failure) {
      Console.Error.WriteLine(Program.ReasonOf(failure));
      return 1;
    }
  }

  static int TypeLikeAPerson(string text, IntPtr window) {
    var random = new Random();
    int pause = Math.Min(PauseMs, LongestMs / Math.Max(1, text.Length));
    int at = 0;
    while (at < text.Length && MayTypeInto(window)) {
      bool isLineBreak = text[at] == '\r' || text[at] == '\n';
      int length = char.IsSurrogatePair(text, at) || string.CompareOrdinal(text, at, "\r\n", 0, 2) == 0 ? 2 : 1;
      // A line break is what the Enter key puts into a text: one character.
      Input.Type(isLineBreak ? "\r" : text.Substring(at, length));
      at += length;
      Thread.Sleep(random.Next(pause / 2, pause * 3 / 2 + 1));
    }
    return at;
  }

  static bool MayTypeInto(IntPtr window) {
    if (window == IntPtr.Zero) return true;
    IntPtr front = TopWindows.InFront();
    return TopWindows.BelongsTo(front, window)
      || startMenus.Contains(ProgramOf(window)) && searches.Contains(ProgramOf(front));
  }

  static string ProgramOf(IntPtr window) {
    try {
      return Process.GetProcessById(TopWindows.ProcessOf(window)).ProcessName;
    } catch (ArgumentException) {
      // It has ended.
      return "";
    }
  }

  static bool Paste(string text, IntPtr window) {
    // A clipboard that belongs to no window takes nothing.
    IntPtr owner = CreateWindowEx(
      0, "STATIC", "", 0, 0, 0, 0, 0, new IntPtr(MessagesOnly), IntPtr.Zero, IntPtr.Zero, IntPtr.Zero);
    // Another program may be holding it for a moment.
    for (int tries = 1; !OpenClipboard(owner); tries++) {
      if (tries == 20) throw new InvalidOperationException("The clipboard is in use");
      Thread.Sleep(50);
    }
    try {
      if (!EmptyClipboard() || SetClipboardData(UnicodeText, Marshal.StringToHGlobalUni(text)) == IntPtr.Zero) {
        throw new InvalidOperationException("The clipboard takes no text");
      }
    } finally {
      CloseClipboard();
    }
    if (!MayTypeInto(window)) return false;
    Input.PressWithControl('V');
    Thread.Sleep(PastingMs);
    return true;
  }
}
