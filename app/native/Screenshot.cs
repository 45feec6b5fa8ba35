using System;
using System.Runtime.InteropServices;
using System.Runtime.InteropServices.ComTypes;

// Pictures of the screen.
static class Screenshot {
  [StructLayout(LayoutKind.Sequential)]
  struct PictureLibrary {
    public uint Version;
    public IntPtr OnMessage;
    public int WithoutThread, WithoutCodecs;
  }

  [DllImport("user32.dll")]
  static extern IntPtr GetDC(IntPtr window);
  [DllImport("user32.dll")]
  static extern int ReleaseDC(IntPtr window, IntPtr context);
  [DllImport("user32.dll")]
  static extern int GetSystemMetrics(int index);
  [DllImport("gdi32.dll")]
  static extern IntPtr CreateCompatibleDC(IntPtr context);
  [DllImport("gdi32.dll")]
  static extern IntPtr CreateCompatibleBitmap(IntPtr context, int width, int height);
  [DllImport("gdi32.dll")]
  static extern IntPtr SelectObject(IntPtr context, IntPtr item);
  [DllImport("gdi32.dll")]
  static extern bool BitBlt(
    IntPtr to, int x, int y, int width, int height, IntPtr from, int fromX, int fromY, uint operation);
  [DllImport("gdi32.dll")]
  static extern bool DeleteObject(IntPtr item);
  [DllImport("gdi32.dll")]
  static extern bool DeleteDC(IntPtr context);
  [DllImport("gdiplus.dll")]
  static extern int GdiplusStartup(out IntPtr token, ref PictureLibrary library, IntPtr output);
  [DllImport("gdiplus.dll")]
  static extern int GdipCreateBitmapFromHBITMAP(IntPtr bitmap, IntPtr palette, out IntPtr picture);
  [DllImport("gdiplus.dll")]
  static extern int GdipSaveImageToStream(IntPtr picture, IStream stream, ref Guid encoder, IntPtr parameters);
  [DllImport("gdiplus.dll")]
  static extern int GdipDisposeImage(IntPtr picture);
  [DllImport("ole32.dll")]
  static extern int CreateStreamOnHGlobal(IntPtr memory, bool isFreedWithStream, out IStream stream);

  const int LeftOfAll = 76, TopOfAll = 77, WidthOfAll = 78, HeightOfAll = 79;
  // A plain copy, with the see-through windows too.
  const uint CopyAll = 0x00CC0020 | 0x40000000;

  static IntPtr library;

  // All monitors together.
  public static Edges WholeDesktop() {
    int left = GetSystemMetrics(LeftOfAll), top = GetSystemMetrics(TopOfAll);
    return new Edges {
      Left = left, Top = top, Right = left + GetSystemMetrics(WidthOfAll), Bottom = top + GetSystemMetrics(HeightOfAll)
    };
  }

  // The base64 text of a PNG picture.
  public static string Take(int left, int top, int width, int height) {
    if (width <= 0 || height <= 0) throw new ArgumentException("An empty region");
    IntPtr screen = GetDC(IntPtr.Zero), memory = CreateCompatibleDC(screen);
    IntPtr bitmap = CreateCompatibleBitmap(screen, width, height);
    try {
      IntPtr before = SelectObject(memory, bitmap);
      bool isCopied = BitBlt(memory, 0, 0, width, height, screen, left, top, CopyAll);
      SelectObject(memory, before);
      if (bitmap == IntPtr.Zero || !isCopied) throw new InvalidOperationException("The screen can't be read");
      return Convert.ToBase64String(ToPng(bitmap));
    } finally {
      DeleteObject(bitmap);
      DeleteDC(memory);
      ReleaseDC(IntPtr.Zero, screen);
    }
  }

  static byte[] ToPng(IntPtr bitmap) {
    if (library == IntPtr.Zero) {
      var wanted = new PictureLibrary { Version = 1 };
      Check(GdiplusStartup(out library, ref wanted, IntPtr.Zero));
    }
    IntPtr picture;
    Check(GdipCreateBitmapFromHBITMAP(bitmap, IntPtr.Zero, out picture));
    try {
      IStream stream;
      CreateStreamOnHGlobal(IntPtr.Zero, true, out stream);
      var png = new Guid("557cf406-1a04-11d3-9a73-0000f81ef32e");
      Check(GdipSaveImageToStream(picture, stream, ref png, IntPtr.Zero));
      System.Runtime.InteropServices.ComTypes.STATSTG statistics;
      stream.Stat(out statistics, 1);
      var bytes = new byte[statistics.cbSize];
      stream.Seek(0, 0, IntPtr.Zero);
      stream.Read(bytes, bytes.Length, IntPtr.Zero);
      Marshal.ReleaseComObject(stream);
      return bytes;
    } finally {
      GdipDisposeImage(picture);
    }
  }

  static void Check(int status) {
    if (status != 0) throw new InvalidOperationException("No picture can be made: " + status);
  }
}
