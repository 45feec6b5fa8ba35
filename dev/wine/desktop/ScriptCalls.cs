using System;
using System.IO;
using System.Linq;
using System.Reflection;
using System.Text;
using System.Text.RegularExpressions;

// Runs a script that only calls a class of its own, which wine's PowerShell can't: the classes of all such scripts are
// compiled with this one. It gets what PowerShell gets.
static class ScriptCalls {
  static int Main(string[] arguments) {
    var output = new StreamWriter(Console.OpenStandardOutput(), new UTF8Encoding(false)) { AutoFlush = true };
    string script = TextOf(arguments[arguments.Length - 2], arguments[arguments.Length - 1]);
    string calls = script.Substring(script.LastIndexOf("'@") + 2);
    // Each call on a line of its own, perhaps behind the action for which it is made or the name of its answer.
    const string call = @"^(?: *'(?<action>\w+)' \{ |\$\w+ = )?\[(?<class>[\w.]+)\]::(?<method>\w+)\((?:\$env:(?<data>\w+)(?:, )?)*\)";
    foreach (Match found in Regex.Matches(calls, call, RegexOptions.Multiline)) {
      string action = found.Groups["action"].Value;
      if (action != "" && action != Data("VQR_ACTION")) continue;
      MethodInfo method = Type.GetType(found.Groups["class"].Value, true).GetMethod(found.Groups["method"].Value);
      string[] data = found.Groups["data"].Captures.Cast<Capture>().Select(name => Data(name.Value)).ToArray();
      object[] values = method.GetParameters()
        .Select((parameter, index) => Convert.ChangeType(data[index], parameter.ParameterType))
        .ToArray();
      output.WriteLine(method.Invoke(null, values));
    }
    return 0;
  }

  static string TextOf(string form, string text) {
    if (form == "-File") return File.ReadAllText(text);
    return form == "-EncodedCommand" ? Encoding.Unicode.GetString(Convert.FromBase64String(text)) : text;
  }

  static string Data(string name) { return Environment.GetEnvironmentVariable(name) ?? ""; }
}
