using System;
using System.Collections.Generic;
using System.Linq;
using System.Runtime.InteropServices;
using System.Security.Cryptography;
using System.Text;

// The icons that programs have beside the clock, and those behind the arrow there.
static class Tray {
  [DllImport("user32.dll", CharSet = CharSet.Unicode)]
  static extern IntPtr FindWindowEx(IntPtr parent, IntPtr after, string className, string title);
  [DllImport("user32.dll")]
  static extern bool IsWindowVisible(IntPtr window);

  // The way from the desktop down to the toolbar whose buttons the icons are.
  static readonly string[] shownToolbar = { "Shell_TrayWnd", "TrayNotifyWnd", "SysPager", "ToolbarWindow32" };
  static readonly string[] hiddenToolbar = { "NotifyIconOverflowWindow", "ToolbarWindow32" };

  // Windows 11 has no such toolbars: there each icon bears this name, somewhere in these windows.
  const string IconId = "NotifyItemIcon", Taskbar = "Shell_TrayWnd", Overflow = "TopLevelWindowForOverflowXamlIsland";

  public static Members Describe() {
    List<Members> shown = Icons(shownToolbar, Taskbar), hidden = Icons(hiddenToolbar, Overflow);
    // While that window of Windows 11 is closed, it holds no icons.
    IntPtr island = Find(Overflow);
    bool isRead = island != IntPtr.Zero ? IsWindowVisible(island) : Find(hiddenToolbar) != IntPtr.Zero;
    return new Members {
      { "apps", shown.Concat(hidden) },
      { "count", shown.Count + hidden.Count },
      { "visible_count", shown.Count },
      { "overflow_count", isRead || hidden.Count > 0 ? (object)hidden.Count : null },
    };
  }

  static List<Members> Icons(string[] wayToToolbar, string island) {
    List<Members> buttons = IconsOf(Find(wayToToolbar), toolbar => toolbar.FindByType("Button"));
    return buttons.Count > 0 ? buttons : IconsOf(Find(island), bar => bar.FindByAutomationId(IconId));
  }

  static IntPtr Find(params string[] way) {
    IntPtr window = IntPtr.Zero;
    foreach (string className in way) {
      window = FindWindowEx(window, IntPtr.Zero, className, null);
      if (window == IntPtr.Zero) break;
    }
    return window;
  }

  static List<Members> IconsOf(IntPtr window, Func<Control, List<Control>> find) {
    if (window == IntPtr.Zero) return new List<Members>();
    bool isOnScreen = IsWindowVisible(window);
    return find(Control.OfWindow(window)).Where(icon => icon.Name != "").Select(icon => {
      var members = new Members { { "name", icon.Name } };
      if (isOnScreen && !icon.Edges.IsEmpty) members.Add("bitmap", LookOf(icon.Edges));
      return members;
    }).ToList();
  }

  // Another text for another picture.
  static string LookOf(Edges edges) {
    string picture = Screenshot.Take(edges.Left, edges.Top, edges.Width, edges.Height);
    using (var digest = SHA1.Create()) {
      return BitConverter.ToString(digest.ComputeHash(Encoding.ASCII.GetBytes(picture))).Replace("-", "");
    }
  }
}
