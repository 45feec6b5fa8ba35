using System;

// Tells which control lies at a point of the screen, where the pointer is, and which icons are beside the clock:
// `POINT <x> <y>`, `CUR` and `TRAY`, one a line, or a single one as the argument.
public static class Uia {
  public static int Main(string[] arguments) {
    Program.EndWithParent();
    Input.UsePhysicalPixels();
    if (arguments.Length > 0) Program.Out.WriteLine(Answer(arguments[0]));
    else Program.AnswerLines(Answer);
    return 0;
  }

  static string Answer(string line) {
    string[] words = line.Split(' ');
    if (words[0] == "CUR") {
      ScreenPoint cursor = Input.Cursor();
      return "CUR|" + cursor.X + "|" + cursor.Y;
    }
    if (words[0] == "TRAY") return "TRAY|" + Tray.Describe();
    try {
      return "ELEM|" + Describe(new ScreenPoint { X = int.Parse(words[1]), Y = int.Parse(words[2]) });
    } catch (Exception failure) {
      // The control may have gone while it was being asked.
      Console.Error.WriteLine(Program.ReasonOf(failure));
      return "ELEM|";
    }
  }

  static string Describe(ScreenPoint point) {
    Control control = Control.At(point);
    if (control == null) return "";
    IntPtr window = TopWindows.At(point);
    return new Members {
      { "name", control.Name },
      { "controlType", control.TypeName },
      { "processId", control.ProcessId },
      { "hwnd", control.Window },
      { "automationId", control.AutomationId },
      { "className", control.ClassName },
      { "path", control.PathFrom(window) },
      { "rect", Rectangle(control.Edges) },
      { "windowHwnd", window.ToInt64() },
      { "windowRect", Rectangle(TopWindows.EdgesOf(window)) },
      { "windowTitle", TopWindows.TitleOf(window) },
    }.ToString();
  }

  static Members Rectangle(Edges edges) {
    return new Members { { "x", edges.Left }, { "y", edges.Top }, { "w", edges.Width }, { "h", edges.Height } };
  }
}
