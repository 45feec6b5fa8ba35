// The functions of user32 and kernel32 that the program calls, as their libraries declare them.

export interface Edges {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** Windows wants to know the size of what it fills. */
export interface MonitorInfo {
  size: number;
  bounds: Edges;
  flags: number;
  name: string;
}

export interface ProcessEntry {
  size: number;
  pid: number;
  file: string;
}

export function loadLibraries() {
  // Loaded late, so that a machine without it still has the scripts.
  const { array, load, proto, sizeof, struct } = require('koffi') as typeof import('koffi');
  const user32 = load('user32.dll');
  const kernel32 = load('kernel32.dll');

  struct('Point', { x: 'int', y: 'int' });
  struct('Edges', { left: 'int', top: 'int', right: 'int', bottom: 'int' });
  const monitorInfo = struct('MonitorInfo', {
    size: 'uint',
    bounds: 'Edges',
    workArea: 'Edges',
    flags: 'uint',
    name: array('char16_t', 32, 'String'),
  });
  const processEntry = struct('ProcessEntry', {
    size: 'uint',
    usage: 'uint',
    pid: 'uint',
    heap: 'uintptr_t',
    module: 'uint',
    threads: 'uint',
    parent: 'uint',
    priority: 'int',
    flags: 'uint',
    file: array('char16_t', 260, 'String'),
  });
  proto('bool __stdcall VisitWindow(intptr_t window, intptr_t unused)');
  proto('bool __stdcall VisitMonitor(intptr_t monitor, intptr_t context, void *place, intptr_t unused)');

  // Windows says yes by any number but 0: as a `bool`, only its lowest bit would count.
  return {
    monitorInfoSize: sizeof(monitorInfo),
    processEntrySize: sizeof(processEntry),
    setAwareness: user32.func('intptr_t __stdcall SetThreadDpiAwarenessContext(intptr_t context)'),
    enumWindows: user32.func('int __stdcall EnumWindows(VisitWindow *visit, intptr_t unused)'),
    getForeground: user32.func('intptr_t __stdcall GetForegroundWindow()'),
    getWindowAt: user32.func('intptr_t __stdcall WindowFromPoint(Point point)'),
    getCursor: user32.func('int __stdcall GetCursorPos(_Out_ Point *point)'),
    isWindow: user32.func('int __stdcall IsWindow(intptr_t window)'),
    isVisible: user32.func('int __stdcall IsWindowVisible(intptr_t window)'),
    isEnabled: user32.func('int __stdcall IsWindowEnabled(intptr_t window)'),
    isMinimized: user32.func('int __stdcall IsIconic(intptr_t window)'),
    getRelated: user32.func('intptr_t __stdcall GetWindow(intptr_t window, uint relation)'),
    getAbove: user32.func('intptr_t __stdcall GetAncestor(intptr_t window, uint relation)'),
    // The title as Windows keeps it: other functions ask the window itself, which may hang.
    getTitle: user32.func('int __stdcall InternalGetWindowText(intptr_t window, void *text, int size)'),
    getClass: user32.func('int __stdcall GetClassNameW(intptr_t window, void *text, int size)'),
    getProcess: user32.func('uint __stdcall GetWindowThreadProcessId(intptr_t window, _Out_ uint *pid)'),
    getPlace: user32.func('int __stdcall GetWindowRect(intptr_t window, _Out_ Edges *edges)'),
    showAsync: user32.func('int __stdcall ShowWindowAsync(intptr_t window, int command)'),
    setForeground: user32.func('int __stdcall SetForegroundWindow(intptr_t window)'),
    setPlace: user32.func(
      'int __stdcall SetWindowPos(intptr_t window, intptr_t after, int x, int y, int width, int height, uint flags)',
    ),
    enumMonitors: user32.func(
      'int __stdcall EnumDisplayMonitors(intptr_t context, void *clip, VisitMonitor *visit, intptr_t unused)',
    ),
    getMonitor: user32.func('int __stdcall GetMonitorInfoW(intptr_t monitor, _Inout_ MonitorInfo *info)'),
    takeSnapshot: kernel32.func('intptr_t __stdcall CreateToolhelp32Snapshot(uint flags, uint pid)'),
    firstProcess: kernel32.func(
      'int __stdcall Process32FirstW(intptr_t snapshot, _Inout_ ProcessEntry *entry)',
    ),
    nextProcess: kernel32.func(
      'int __stdcall Process32NextW(intptr_t snapshot, _Inout_ ProcessEntry *entry)',
    ),
    close: kernel32.func('int __stdcall CloseHandle(intptr_t handle)'),
  };
}
