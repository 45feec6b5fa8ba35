using System;
using System.Collections.Generic;
using System.Globalization;
using System.Runtime.InteropServices;
using System.Threading;

// Puts the text of its input where the keyboard focus is: `--paste` at once, `--humanized` character by character.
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

  public static int Main(string[] arguments) {
    Program.EndWithParent();
    try {
      string text = Program.In.ReadToEnd();
      if (arguments[0] == "--paste") Paste(text);
      else TypeLikeAPerson(text);
      return 0;
    } catch (Exception failure) {
      Console.Error.WriteLine(Program.ReasonOf(failure));
      return 1;
    }
  }

  static void TypeLikeAPerson(string text) {
    // A line break is what the Enter key puts into a text: one character.
    text = text.Replace("\r\n", "\r").Replace('\n', '\r');
    var random = new Random();
    int pause = Math.Min(PauseMs, LongestMs / Math.Max(1, text.Length));
    for (int at = 0; at < text.Length; ) {
      int length = char.IsSurrogatePair(text, at) ? 2 : 1;
      Input.Type(text.Substring(at, length));
      at += length;
      Thread.Sleep(random.Next(pause / 2, pause * 3 / 2 + 1));
    }
  }

  static void Paste(string text) {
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
    Input.PressWithControl('V');
    Thread.Sleep(PastingMs);
  }
}
