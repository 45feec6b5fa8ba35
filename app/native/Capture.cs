using System;

// Prints a region of the screen as the base64 text of a PNG picture, or FAIL. Without a size the region reaches to the
// right and lower end of the desktop, without a place it begins at its left and upper end.
public static class Capture {
  public static int Main(string[] arguments) {
    try {
      Input.UsePhysicalPixels();
      Edges region = Screenshot.WholeDesktop();
      int left = Option(arguments, "-left", region.Left), top = Option(arguments, "-top", region.Top);
      int width = Option(arguments, "-width", region.Right - left);
      int height = Option(arguments, "-height", region.Bottom - top);
      Program.Out.WriteLine(Screenshot.Take(left, top, width, height));
      return 0;
    } catch (Exception failure) {
      Console.Error.WriteLine(Program.ReasonOf(failure));
      Program.Out.WriteLine("FAIL");
      return 1;
    }
  }

  static int Option(string[] arguments, string name, int missing) {
    int at = Array.IndexOf(arguments, name);
    return at < 0 ? missing : int.Parse(arguments[at + 1]);
  }
}
