using System;
using System.Linq;

// One click, `<x> <y> <button>`, or one drag, `<x1> <y1> drag|dragright <x2> <y2>`.
public static class Click {
  public static int Main(string[] arguments) {
    try {
      Input.UsePhysicalPixels();
      int[] places = arguments.Where((_, index) => index != 2).Select(int.Parse).ToArray();
      string button = arguments[2];
      if (button.StartsWith("drag")) Input.Drag(places[0], places[1], places[2], places[3], button == "dragright");
      else Input.Click(places[0], places[1], button);
      return 0;
    } catch (Exception failure) {
      Console.Error.WriteLine(Program.ReasonOf(failure));
      return 1;
    }
  }
}
