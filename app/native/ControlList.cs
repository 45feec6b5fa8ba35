using System;
using System.Collections.Concurrent;
using System.Collections.Generic;
using System.Diagnostics;
using System.Globalization;
using System.Linq;
using System.Threading;

// Lists the controls of windows: `<title> <type> <count> <process ids to skip> <1|0 for all
// fields> [handle]`.
public static class ControlList {
  // What lies on the screen only to hold or to adorn something else.
  static readonly string[] silentTypes = { "Pane", "Group", "Custom", "Image", "Text", "Separator", "Thumb" };

  // Whoever asks gives up after three seconds.
  const int LimitMs = 2500;
  const int PageMs = 1500, LookMs = 100;

  // A control as it was read, or why the rest of its window wasn't.
  class Reading {
    public IntPtr Window;
    public Control Control;
    public string Problem;
  }

  // The Chromium programs that have been given time to describe their pages.
  static readonly ConcurrentDictionary<int, bool> awaited = new ConcurrentDictionary<int, bool>();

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
    Stopwatch clock = Stopwatch.StartNew();
    List<IntPtr> windows = TopWindows.Visible()
      .Where(window => handle != null
        ? window.ToString() == handle
        : TopWindows.TitleOf(window).IndexOf(title, StringComparison.OrdinalIgnoreCase) >= 0)
      .Where(window => TopWindows.CanBeAsked(window) && !skippedProcesses.Contains(TopWindows.ProcessOf(window)))
      .ToList();
    var controls = new List<Members>();
    var remarks = new List<string>();
    int outOfView = 0;
    var ending = new CancellationTokenSource();
    string typeName = type.Replace("ControlType.", "");
    BlockingCollection<Reading> readings = ReadAside(windows, typeName, ending.Token);
    Reading reading;
    while (controls.Count < count
      && readings.TryTake(out reading, Math.Max(0, LimitMs - (int)clock.ElapsedMilliseconds))) {
      if (reading.Problem != null) {
        remarks.Add("「" + TopWindows.TitleOf(reading.Window) + "」没有读完（控件中途消失，或程序以管理员身份运行而拒绝回答）："
          + reading.Problem);
      } else if (reading.Control.IsOutOfView) {
        // Even if it says nothing itself: nobody has looked at what lies in it.
        outOfView++;
      } else if (!reading.Control.Edges.IsEmpty && (typeName != "" || SaysSomething(reading.Control))) {
        controls.Add(Describe(reading.Control, reading.Window, isFull));
      }
    }
    if (controls.Count < count && !readings.IsCompleted) {
      remarks.Add("控件太多或程序回答太慢，2.5 秒后停止，后面的控件没有列出。");
    }
    ending.Cancel();
    if (outOfView > 0) remarks.Add("另有 " + outOfView + " 个控件不在可见区域，没有列出：先滚动到那里再列一次。");

    string wanted = handle != null ? "句柄为 " + handle + " " : "标题含「" + title + "」";
    string missing = type != ""
      ? "没有 " + type + " 类型的控件：不传 controlType 再列一次，看它有哪些。"
      : "没有列出任何控件（自绘界面不提供控件信息）。";
    if (windows.Count == 0) remarks.Add("没有" + wanted + "的可用窗口（最小化或无响应的窗口也列不出控件）。");
    else if (controls.Count + remarks.Count == 0) remarks.Add("找到 " + windows.Count + " 个窗口，但" + missing);
    diagnosis = string.Join(" ", remarks);
    return controls;
  }

  // A program may answer late or never: whoever takes the readings waits no longer than they like.
  static BlockingCollection<Reading> ReadAside(List<IntPtr> windows, string typeName, CancellationToken ending) {
    var readings = new BlockingCollection<Reading>();
    var reader = new Thread(() => {
      foreach (IntPtr window in windows) {
        try {
          foreach (Control control in ControlsOf(window, typeName)) {
            if (ending.IsCancellationRequested) return;
            readings.Add(new Reading { Window = window, Control = control });
          }
        } catch (Exception failure) {
          // The others are listed all the same.
          readings.Add(new Reading { Window = window, Problem = Program.ReasonOf(failure) });
        }
      }
      readings.CompleteAdding();
    });
    reader.IsBackground = true;
    reader.Start();
    return readings;
  }

  static IEnumerable<Control> ControlsOf(IntPtr window, string typeName) {
    Control top = Control.OfWindow(window);
    if (top.ClassName.StartsWith("Chrome_WidgetWin_") && awaited.TryAdd(top.ProcessId, true)) AwaitPage(top);
    return typeName == "" ? top.Below() : top.FindByType(typeName);
  }

  // Chromium describes a page only after somebody has asked for it, and then needs a moment.
  static void AwaitPage(Control window) {
    Stopwatch clock = Stopwatch.StartNew();
    while (!HasPage(window) && clock.ElapsedMilliseconds < PageMs) Thread.Sleep(LookMs);
  }

  static bool HasPage(Control window) {
    try {
      return window.FindByType("Document").Any(document => document.HasChild());
    } catch (Exception) {
      // It changes while it comes into being.
      return false;
    }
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
