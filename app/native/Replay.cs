using System;
using System.Collections.Generic;
using System.Linq;
using System.Text;
using System.Text.RegularExpressions;

// Finds windows and controls again, reads them, uses the mouse and takes pictures: one command a line, one reply each.
public static class Replay {
  public static int Main(string[] arguments) {
    Program.EndWithParent();
    Input.UsePhysicalPixels();
    Program.AnswerLines(Answer);
    return 0;
  }

  static string Answer(string line) {
    try {
      return Run(line);
    } catch (Exception failure) {
      return "ERR|" + Program.ReasonOf(failure);
    }
  }

  static string Run(string line) {
    string command = line.Split('|')[0];
    switch (command) {
      case "FINDWIN": return BringUp(TopWindows.Titled(Fields(line, 2)[1]).FirstOrDefault());
      case "FINDHWND": return BringUp(TopWindows.FromText(Fields(line, 2)[1]));
      case "FINDEL": {
        string[] fields = Fields(line, 7);
        Control control = Find(fields[1], fields[2], fields[3], fields[4], fields[5], fields[6]);
        if (control == null || control.Edges.IsEmpty) return "NOTFOUND";
        if (control.IsOutOfView) return "NOTFOUND|OUTOFVIEW";
        return "FOUND|" + control.Edges.CenterX + "," + control.Edges.CenterY;
      }
      case "GETTEXT": {
        string[] fields = Fields(line, 6);
        Control control = Find(fields[1], fields[2], fields[3], "", fields[4], fields[5]);
        if (control == null) return "NOTFOUND";
        return "TEXT|" + Convert.ToBase64String(Encoding.UTF8.GetBytes(control.Content()));
      }
      case "CLICK": {
        string[] fields = Fields(line, 4);
        Input.Click(int.Parse(fields[1]), int.Parse(fields[2]), fields[3]);
        return "OK";
      }
      case "DRAG": {
        string[] fields = Fields(line, 6);
        int[] places = fields.Skip(1).Take(4).Select(int.Parse).ToArray();
        Input.Drag(places[0], places[1], places[2], places[3], fields[5] == "right");
        return "OK";
      }
      case "CAP": {
        int[] sides = Fields(line, 5).Skip(1).Select(int.Parse).ToArray();
        return "IMG|" + Screenshot.Take(sides[0], sides[1], sides[2], sides[3]);
      }
      default: return "ERR|Unknown command";
    }
  }

  // The last field may hold the separator.
  static string[] Fields(string line, int count) {
    string[] fields = line.Split(new[] { '|' }, count);
    if (fields.Length < count) throw new FormatException("Too few fields");
    return fields;
  }

  static string BringUp(IntPtr window) {
    Edges edges;
    if (window == IntPtr.Zero || !TopWindows.BringUp(window, out edges)) return "NOTFOUND";
    return "WIN|" + edges.Left + "," + edges.Top + "," + edges.Right + "," + edges.Bottom;
  }

  static Control Find(string title, string type, string name, string processes, string automationId, string path) {
    title = Undouble(title);
    name = Undouble(name);
    automationId = Undouble(automationId);
    int[] skipped = Regex.Matches(processes, @"\d+").Cast<Match>().Select(number => int.Parse(number.Value)).ToArray();
    int[] steps = Regex.Matches(path, @"\d+").Cast<Match>().Select(number => int.Parse(number.Value)).ToArray();
    Func<Control, bool> isAllowed = control => !skipped.Contains(control.ProcessId);
    Func<Control, bool> isAlike = control => control.Name == name && (type == "" || control.TypeName == type);

    List<Control> windows = TopWindows.Titled(title)
      .Where(window => TopWindows.CanBeAsked(window) && !skipped.Contains(TopWindows.ProcessOf(window)))
      .Select(Control.OfWindow)
      .ToList();
    // The id stays when a program renames the control; several controls may share it.
    var ways = new List<Func<Control, IEnumerable<Control>>>();
    if (automationId != "") {
      ways.Add(place => place.FindByAutomationId(automationId).Where(isAlike));
      ways.Add(place => place.FindByAutomationId(automationId));
    }
    if (name != "") ways.Add(place => place.FindByName(name).Where(isAlike));

    foreach (var way in ways) {
      foreach (Control window in windows) {
        List<Control> found = way(window).Where(isAllowed).ToList();
        if (found.Count > 1) return Nearest(window, steps, place => way(place).Where(isAllowed)) ?? found[0];
        if (found.Count == 1) return found[0];
      }
    }
    return null;
  }

  // Of controls that look alike: the one at the recorded place, else the first that shares most of the way there.
  static Control Nearest(Control window, int[] path, Func<Control, IEnumerable<Control>> find) {
    return window.Along(path).Reverse()
      .Select(place => find(place).FirstOrDefault())
      .FirstOrDefault(found => found != null);
  }

  static string Undouble(string text) {
    return text.Replace("\"\"", "\"");
  }
}
