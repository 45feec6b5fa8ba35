using System;
using System.Collections.Generic;
using System.Globalization;
using System.Linq;

// Lists the controls of windows: `<title> <type> <count> <process ids to skip> <1|0 for all
// fields> [handle]`.
public static class ControlList {
  // What lies on the screen only to hold or to adorn something else.
  static readonly string[] silentTypes = { "Pane", "Group", "Custom", "Image", "Text", "Separator", "Thumb" };

  public static int Main(string[] arguments) {
    try {
      Input.UsePhysicalPixels();
      int count = (int)double.Parse(arguments[2], CultureInfo.InvariantCulture);
      string[] processes = arguments[3].Split(new[] { ',' }, StringSplitOptions.RemoveEmptyEntries);
      string diagnosis;
      List<Members> controls = List(
        arguments[0], arguments.ElementAtOrDefault(5), arguments[1], count, processes.Select(int.Parse).ToArray(),
        arguments[4] == "1", out diagnosis);
      if (diagnosis != "") Program.Out.WriteLine("__DIAG__: " + diagnosis);
      Program.Out.WriteLine(Json.Of(controls));
      return 0;
    } catch (Exception failure) {
      Program.Out.WriteLine("__ERROR__: " + Program.ReasonOf(failure));
      return 1;
    }
  }

  // The controls of the window that has this handle, or else of all whose title contains the text, from front to back.
  internal static List<Members> List(
    string title, string handle, string type, int count, int[] skippedProcesses, bool isFull, out string diagnosis) {
    List<IntPtr> windows = TopWindows.Visible()
      .Where(window => handle != null
        ? window.ToString() == handle
        : TopWindows.TitleOf(window).IndexOf(title, StringComparison.OrdinalIgnoreCase) >= 0)
      .Where(window => TopWindows.CanBeAsked(window) && !skippedProcesses.Contains(TopWindows.ProcessOf(window)))
      .ToList();
    var controls = new List<Members>();
    foreach (IntPtr window in windows) {
      if (controls.Count >= count) break;
      try {
        foreach (Control control in ControlsOf(window, type).Take(count - controls.Count)) {
          controls.Add(Describe(control, window, isFull));
        }
      } catch (Exception failure) {
        // A window may close while it is being asked, answer too late or refuse: the others are listed all the same.
        Console.Error.WriteLine(Program.ReasonOf(failure));
      }
    }
    string wanted = handle != null ? "句柄为 " + handle + " " : "标题含「" + title + "」";
    string missing = type != ""
      ? "没有 " + type + " 类型的控件：不传 controlType 再列一次，看它有哪些。"
      : "没有列出任何控件（自绘界面不提供控件信息）。";
    diagnosis = controls.Count > 0 ? "" : windows.Count == 0
      ? "没有" + wanted + "的可用窗口（最小化或无响应的窗口也列不出控件）。"
      : "找到 " + windows.Count + " 个窗口，但" + missing;
    return controls;
  }

  static IEnumerable<Control> ControlsOf(IntPtr window, string type) {
    string typeName = type.Replace("ControlType.", "");
    Control top = Control.OfWindow(window);
    IEnumerable<Control> controls = typeName == "" ? top.Below().Where(SaysSomething) : top.FindByType(typeName);
    return controls.Where(control => !control.Edges.IsEmpty);
  }

  // Old text boxes count too, as some of them call themselves a pane.
  static bool SaysSomething(Control control) {
    return !silentTypes.Contains(control.TypeName.Replace("ControlType.", ""))
      || control.Name != "" || control.Value != "" || control.ClassName.Contains("Edit");
  }

  static Members Describe(Control control, IntPtr window, bool isFull) {
    Edges edges = control.Edges;
    var described = new Members {
      { "name", control.Name },
      { "controlType", control.TypeName },
      { "className", control.ClassName },
      { "windowTitle", TopWindows.TitleOf(window) },
      { "cx", edges.CenterX },
      { "cy", edges.CenterY },
    };
    if (!isFull) return described;
    described.Add("automationId", control.AutomationId);
    described.Add("value", control.Value);
    described.Add("pid", control.ProcessId);
    described.Add("x", edges.Left);
    described.Add("y", edges.Top);
    described.Add("w", edges.Width);
    described.Add("h", edges.Height);
    return described;
  }
}
