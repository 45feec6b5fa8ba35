using System;
using System.Collections.Generic;
using System.Linq;

// A control of another program's window, as UI Automation tells of it at one moment.
class Control {
  const int RectangleId = 30001, ProcessIdId = 30002, ControlTypeId = 30003, NameId = 30005, AutomationIdId = 30011,
    ClassNameId = 30012, WindowId = 30020, ValueId = 30045;
  const int DescendantsScope = 4, ValuePatternId = 10002, TextPatternId = 10014, FirstType = 50000;

  const int MaxDepth = 64;
  // Further siblings aren't counted: each costs a question to the other program.
  const int MaxPosition = 200;
  const int MaxTextLength = 1000000;

  static readonly string[] typeNames = (
    "Button Calendar CheckBox ComboBox Edit Hyperlink Image ListItem List Menu MenuBar MenuItem ProgressBar " +
    "RadioButton ScrollBar Slider Spinner StatusBar Tab TabItem Text ToolBar ToolTip Tree TreeItem Custom Group Thumb " +
    "DataGrid DataItem Document SplitButton Window Pane Header HeaderItem Table TitleBar Separator SemanticZoom AppBar"
  ).Split(' ');

  static readonly IAutomation automation = (IAutomation)Activator.CreateInstance(
    Type.GetTypeFromCLSID(new Guid("ff48dba4-60ef-4201-aa87-54103eef594e")));
  static readonly ITreeWalker walker = automation.GetControlViewWalker();
  static readonly ICacheRequest everything = AskForEverything(), nothing = automation.CreateCacheRequest();

  readonly IElement element;

  Control(IElement element) {
    this.element = element;
  }

  // All that is ever asked of a control comes along with it, instead of in one more question each.
  static ICacheRequest AskForEverything() {
    ICacheRequest request = automation.CreateCacheRequest();
    int[] properties = {
      RectangleId, ProcessIdId, ControlTypeId, NameId, AutomationIdId, ClassNameId, WindowId, ValueId
    };
    foreach (int property in properties) request.AddProperty(property);
    return request;
  }

  static Control Of(IElement element) {
    return element == null ? null : new Control(element);
  }

  public static Control At(ScreenPoint point) {
    return Of(automation.ElementFromPoint(point, everything));
  }

  public static Control OfWindow(IntPtr window) {
    return Of(automation.ElementFromHandle(window, everything));
  }

  public string Name { get { return Text(NameId); } }
  public string AutomationId { get { return Text(AutomationIdId); } }
  public string ClassName { get { return Text(ClassNameId); } }
  public string Value { get { return Text(ValueId); } }
  public int ProcessId { get { return Number(ProcessIdId); } }
  public int Window { get { return Number(WindowId); } }

  public string TypeName {
    get {
      int index = Number(ControlTypeId) - FirstType;
      return index >= 0 && index < typeNames.Length ? "ControlType." + typeNames[index] : "";
    }
  }

  public Edges Edges {
    get {
      var sides = element.GetCachedPropertyValue(RectangleId) as double[];
      // A control that is nowhere has no numbers, or endless ones.
      if (sides == null || !sides.All(side => Math.Abs(side) < int.MaxValue / 2)) return new Edges();
      int left = (int)Math.Round(sides[0]), top = (int)Math.Round(sides[1]);
      return new Edges {
        Left = left, Top = top, Right = left + (int)Math.Round(sides[2]), Bottom = top + (int)Math.Round(sides[3])
      };
    }
  }

  string Text(int property) {
    return element.GetCachedPropertyValue(property) as string ?? "";
  }

  int Number(int property) {
    object value = element.GetCachedPropertyValue(property);
    return value is int ? (int)value : 0;
  }

  // What the control holds: its value, else its text, else its name.
  public string Content() {
    var value = element.GetCurrentPattern(ValuePatternId) as IValuePattern;
    if (value != null) return value.GetValue() ?? "";
    var text = element.GetCurrentPattern(TextPatternId) as ITextPattern;
    return text != null ? text.GetDocumentRange().GetText(MaxTextLength) ?? "" : Name;
  }

  // The controls below this one, each before those that lie in it; read from the other program only as far as they
  // are taken.
  public IEnumerable<Control> Below() {
    for (IElement child = walker.GetFirstChild(element, everything); child != null; ) {
      var control = new Control(child);
      yield return control;
      foreach (Control inner in control.Below()) yield return inner;
      child = walker.GetNextSibling(child, everything);
    }
  }

  // The other program looks for them itself, which is much faster than to walk through all.
  List<Control> Find(int property, object value) {
    ICondition condition = automation.CreatePropertyCondition(property, value);
    IElementArray found = element.FindAll(DescendantsScope, condition, everything);
    return Enumerable.Range(0, found.GetLength()).Select(index => new Control(found.GetElement(index))).ToList();
  }

  public List<Control> FindByName(string name) { return Find(NameId, name); }
  public List<Control> FindByAutomationId(string id) { return Find(AutomationIdId, id); }

  // None for a name that UI Automation doesn't know.
  public List<Control> FindByType(string typeName) {
    int index = Array.FindIndex(typeNames, name => name.Equals(typeName, StringComparison.OrdinalIgnoreCase));
    return index < 0 ? new List<Control>() : Find(ControlTypeId, FirstType + index);
  }

  // The way to this control: from the top-level window down, the position of each step among its siblings.
  public List<int> PathFrom(IntPtr window) {
    var path = new List<int>();
    Control step = this;
    while (step != null && new IntPtr(step.Window) != window && path.Count < MaxDepth) {
      path.Insert(0, step.Position());
      step = Of(walker.GetParent(step.element, everything));
    }
    return path;
  }

  int Position() {
    int position = 0;
    IElement before = walker.GetPreviousSibling(element, nothing);
    while (before != null && position < MaxPosition) {
      position++;
      before = walker.GetPreviousSibling(before, nothing);
    }
    return position;
  }

  // This control and those on the way down a path, as far as there are any: places to search in, nothing more.
  public IEnumerable<Control> Along(IEnumerable<int> path) {
    yield return this;
    IElement step = element;
    foreach (int position in path) {
      step = walker.GetFirstChild(step, nothing);
      for (int i = 0; i < position && step != null; i++) step = walker.GetNextSibling(step, nothing);
      if (step == null) yield break;
      yield return new Control(step);
    }
  }
}
