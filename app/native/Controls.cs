using System;
using System.Collections.Generic;
using System.Linq;

// A control of another program's window, as UI Automation tells of it at one moment.
class Control {
  const int RectangleId = 30001, ProcessIdId = 30002, ControlTypeId = 30003, NameId = 30005, AutomationIdId = 30011,
    ClassNameId = 30012, WindowId = 30020, OffscreenId = 30022, ValueId = 30045;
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
  static readonly int[] properties = {
    RectangleId, ProcessIdId, ControlTypeId, NameId, AutomationIdId, ClassNameId, WindowId, OffscreenId
  };
  static readonly ICacheRequest everything = RequestFor(properties.Concat(new[] { ValueId })),
    allButValue = RequestFor(properties), nothing = RequestFor(new int[0]);

  readonly IElement element;
  // What came along with it: nothing else can be read.
  readonly ICacheRequest request;

  Control(IElement element, ICacheRequest request) {
    this.element = element;
    this.request = request;
  }

  // All that is ever asked of a control comes along with it, instead of in one more question each.
  static ICacheRequest RequestFor(IEnumerable<int> properties) {
    ICacheRequest request = automation.CreateCacheRequest();
    foreach (int property in properties) request.AddProperty(property);
    return request;
  }

  // A password box refuses its value, and with it the whole question.
  static Answer Ask<Answer>(Func<ICacheRequest, Answer> question) {
    try {
      return question(everything);
    } catch (Exception) {
      return question(allButValue);
    }
  }

  static Control AskForOne(Func<ICacheRequest, IElement> question) {
    return Ask(request => {
      IElement element = question(request);
      return element == null ? null : new Control(element, request);
    });
  }

  public static Control At(ScreenPoint point) {
    return AskForOne(request => automation.ElementFromPoint(point, request));
  }

  public static Control OfWindow(IntPtr window) {
    return AskForOne(request => automation.ElementFromHandle(window, request));
  }

  public string Name { get { return Text(NameId); } }
  public string AutomationId { get { return Text(AutomationIdId); } }
  public string ClassName { get { return Text(ClassNameId); } }
  public string Value { get { return request == everything ? Text(ValueId) : ""; } }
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

  // It has a place, but somebody has to scroll there first: a click would hit whatever lies there now.
  public bool IsOutOfView {
    get { return true.Equals(element.GetCachedPropertyValue(OffscreenId)) && !Edges.IsEmpty; }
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
  // are taken. A long page isn't read where it is out of view.
  public IEnumerable<Control> Below() {
    Control child = AskForOne(request => walker.GetFirstChild(element, request));
    while (child != null) {
      yield return child;
      if (!child.IsOutOfView) foreach (Control inner in child.Below()) yield return inner;
      IElement before = child.element;
      child = AskForOne(request => walker.GetNextSibling(before, request));
    }
  }

  public bool HasChild() {
    return walker.GetFirstChild(element, nothing) != null;
  }

  // The other program looks for them itself, which is much faster than to walk through all.
  List<Control> Find(int property, object value) {
    ICondition condition = automation.CreatePropertyCondition(property, value);
    return Ask(request => {
      IElementArray found = element.FindAll(DescendantsScope, condition, request);
      return Enumerable.Range(0, found.GetLength())
        .Select(index => new Control(found.GetElement(index), request))
        .ToList();
    });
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
      IElement below = step.element;
      step = AskForOne(request => walker.GetParent(below, request));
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
      yield return new Control(step, nothing);
    }
  }
}
