using System;
using System.Collections;
using System.Collections.Generic;
using System.Globalization;
using System.Linq;
using System.Text;

// The members of a JSON object, in their order.
class Members : IEnumerable {
  readonly List<string> members = new List<string>();

  public void Add(string name, object value) {
    members.Add(Json.Of(name) + ":" + Json.Of(value));
  }

  public IEnumerator GetEnumerator() {
    return members.GetEnumerator();
  }

  public override string ToString() {
    return "{" + string.Join(",", members) + "}";
  }
}

static class Json {
  // Always one line.
  public static string Of(object value) {
    if (value == null) return "null";
    if (value is string) return Quote((string)value);
    if (value is Members) return value.ToString();
    if (value is IEnumerable) return "[" + string.Join(",", ((IEnumerable)value).Cast<object>().Select(Of)) + "]";
    return Convert.ToString(value, CultureInfo.InvariantCulture);
  }

  static string Quote(string text) {
    var quoted = new StringBuilder("\"");
    foreach (char character in text) {
      bool isPlain = character >= ' ' && character != '"' && character != '\\';
      quoted.Append(isPlain ? character.ToString() : "\\u" + ((int)character).ToString("x4"));
    }
    return quoted.Append('"').ToString();
  }
}
