using System;
using System.Collections.Generic;
using System.Linq;

// Lists the controls of windows as often as it is asked: `LIST|<title>|<type>|<count>|<1|0 for all fields>`,
// with `|<handle>` behind it for one window. `PING` asks whether it still listens.
public static class ControlWatch {
  public static int Main(string[] arguments) {
    Program.EndWithParent();
    Input.UsePhysicalPixels();
    Program.Out.WriteLine("WATCH_READY");
    Program.AnswerLines(Answer);
    return 0;
  }

  static string Answer(string line) {
    if (line == "PING") return "PONG";
    try {
      string[] fields = line.Split('|');
      if (fields[0] != "LIST") throw new FormatException("Unknown request");
      string diagnosis;
      List<Members> controls = ControlList.List(
        fields[1], fields.ElementAtOrDefault(5), fields[2], int.Parse(fields[3]), new int[0], fields[4] == "1",
        out diagnosis);
      return "LISTOK|" + new Members { { "controls", controls }, { "diag", diagnosis } };
    } catch (Exception failure) {
      return "LISTERR|" + Program.ReasonOf(failure);
    }
  }
}
