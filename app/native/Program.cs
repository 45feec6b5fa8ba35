using System;
using System.Diagnostics;
using System.IO;
using System.Runtime.InteropServices;
using System.Text;
using System.Threading;

// How every helper talks to the program that started it, and ends with it.
static class Program {
  [DllImport("ntdll.dll")]
  static extern int NtQueryInformationProcess(IntPtr process, int kind, IntPtr[] answer, int size, IntPtr sizeOut);

  // As UTF-8, whatever the console's code page.
  public static readonly TextReader In = new StreamReader(Console.OpenStandardInput(), new UTF8Encoding(false));
  public static readonly TextWriter Out = new StreamWriter(Console.OpenStandardOutput(), new UTF8Encoding(false)) {
    AutoFlush = true, NewLine = "\n"
  };

  // Gives each line of the input one line in answer, until the input ends.
  public static void AnswerLines(Func<string, string> answer) {
    for (string line; (line = In.ReadLine()) != null; ) {
      Out.WriteLine(answer(line));
      // Other programs keep the controls that were asked about for as long as this one knows them.
      GC.Collect();
    }
  }

  // Why something failed, in one line.
  public static string ReasonOf(Exception failure) {
    return failure.GetBaseException().Message.Replace('\r', ' ').Replace('\n', ' ');
  }

  // The end of the input tells only who still reads it. A program that is gone must leave neither a hook behind nor
  // somebody who types on.
  public static void EndWithParent() {
    Process parent = FindParent();
    if (parent == null) return;
    var watch = new Thread(() => {
      parent.WaitForExit();
      lock (Input.Pressing) Process.GetCurrentProcess().Kill();
    });
    watch.IsBackground = true;
    watch.Start();
  }

  static Process FindParent() {
    // The id of the parent is the last of these six.
    var facts = new IntPtr[6];
    NtQueryInformationProcess(new IntPtr(-1), 0, facts, facts.Length * IntPtr.Size, IntPtr.Zero);
    if (facts[5] == IntPtr.Zero) return null;
    try {
      Process parent = Process.GetProcessById(facts[5].ToInt32());
      // Else the parent has ended already, and its id belongs to another program.
      if (parent.StartTime <= Process.GetCurrentProcess().StartTime) return parent;
    } catch (ArgumentException) {
    } catch (System.ComponentModel.Win32Exception) {
      // A parent with more rights hides itself.
      return null;
    }
    Environment.Exit(1);
    return null;
  }
}
