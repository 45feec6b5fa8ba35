using System;
using System.Runtime.InteropServices;

// The members of UI Automation's COM interfaces that the helpers use. Their order is what Windows goes by: a name like
// _9 keeps the place of a member that nobody needs.

[StructLayout(LayoutKind.Sequential)]
struct ScreenPoint {
  public int X, Y;
}

[ComImport, Guid("30cbe57d-d9d0-452a-ab13-7ac5ac4825ee"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IAutomation {
  void _3();
  void _4();
  void _5();
  void _6();
  void _7();
  void _8();
  void _9();
  IElement ElementFromHandle(IntPtr window, ICacheRequest request);
  IElement ElementFromPoint(ScreenPoint point, ICacheRequest request);
  void _12();
  void _13();
  ITreeWalker GetControlViewWalker();
  void _15();
  void _16();
  void _17();
  void _18();
  void _19();
  ICacheRequest CreateCacheRequest();
  void _21();
  void _22();
  ICondition CreatePropertyCondition(int property, object value);
}

[ComImport, Guid("d22108aa-8ac5-49a5-837b-37bbb3d7591e"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IElement {
  void _3();
  void _4();
  void _5();
  void _6();
  void _7();
  IElementArray FindAll(int scope, ICondition condition, ICacheRequest request);
  void _9();
  void _10();
  void _11();
  object GetCachedPropertyValue(int property);
  void _13();
  void _14();
  void _15();
  [return: MarshalAs(UnmanagedType.IUnknown)]
  object GetCurrentPattern(int pattern);
}

[ComImport, Guid("14314595-b4bc-4055-95f2-58f2e42c9855"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IElementArray {
  int GetLength();
  IElement GetElement(int index);
}

[ComImport, Guid("352ffba8-0973-437c-a61f-f64cafd81df9"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface ICondition {
}

[ComImport, Guid("b32a92b5-bc25-4078-9c08-d7ee95c48e03"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface ICacheRequest {
  void AddProperty(int property);
}

[ComImport, Guid("4042c624-389c-4afc-a630-9df854a541fc"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface ITreeWalker {
  void _3();
  void _4();
  void _5();
  void _6();
  void _7();
  void _8();
  IElement GetParent(IElement element, ICacheRequest request);
  IElement GetFirstChild(IElement element, ICacheRequest request);
  void _11();
  IElement GetNextSibling(IElement element, ICacheRequest request);
  IElement GetPreviousSibling(IElement element, ICacheRequest request);
}

[ComImport, Guid("a94cd8b1-0844-4cd6-9d2d-640537ab39e9"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IValuePattern {
  void _3();
  [return: MarshalAs(UnmanagedType.BStr)]
  string GetValue();
}

[ComImport, Guid("32eba289-3583-42c9-9c59-3b6d9a1e9b6a"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface ITextPattern {
  void _3();
  void _4();
  void _5();
  void _6();
  ITextRange GetDocumentRange();
}

[ComImport, Guid("a543cc6a-f4ae-494b-8239-c814481187a8"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface ITextRange {
  void _3();
  void _4();
  void _5();
  void _6();
  void _7();
  void _8();
  void _9();
  void _10();
  void _11();
  [return: MarshalAs(UnmanagedType.BStr)]
  string GetText(int maxLength);
}
