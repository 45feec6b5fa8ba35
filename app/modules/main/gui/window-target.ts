// Which window is meant, and where it lies: everything that looks at or acts on another program's window asks here.
// All places are in physical pixels of the virtual desktop, and nothing is remembered: windows come and go.
import { runEncoded, type ScriptOptions } from './powershell';
import { type Rectangle, rounded } from './rectangle';
import { directly, type Handle, type Monitor, type SystemCalls } from './system-calls';

export interface WindowRecord {
  /** The handle in decimal digits. */
  hwnd: string;
  title: string;
  className: string;
  pid: number;
  /** With title bar and borders; far outside the screen when minimised. */
  rect: Rectangle;
  centerX: number;
  centerY: number;
  isMinimized: boolean;
  isForeground: boolean;
}

/** What tool results say about a window. */
export interface ModelWindow {
  hwnd: string;
  pid: number;
  title: string;
  rect: Rectangle;
}

export interface TargetParams {
  hwnd?: unknown;
  windowTitle?: unknown;
  title?: unknown;
}

export interface TargetOptions {
  /** Without a target the foreground window is none. */
  requireExplicit?: boolean;
  timeoutMs?: number;
}

type TargetError = 'MISSING_TARGET' | 'NO_FOREGROUND' | 'ENUM_FAILED' | 'HWND_NOT_FOUND' | 'WINDOW_NOT_FOUND';

export type Target =
  | {
      ok: true;
      window: WindowRecord;
      source: 'hwnd' | 'windowTitle' | 'foreground';
      error: '';
      hint: string;
      /** Says so when others match, too. */
      choice: string;
    }
  | { ok: false; window: null; source: 'none'; error: TargetError; hint: string };

const TITLE_LENGTH = 511;
const SAMPLE = 10;

/** The visible windows, topmost first; none when Windows can't be asked. */
export const listWindows = (timeoutMs = 20_000): WindowRecord[] =>
  directly(system => readWindows(system, system.isVisible)) ?? askForWindows({ timeoutMs });

/** Hidden ones too, but none that is a part of another window. */
export const topLevelWindow = (hwnd: string): WindowRecord | undefined =>
  (directly(system => readWindows(system, window => String(window) === hwnd)) ??
    askForWindows({ timeoutMs: 20_000, data: { VQR_HWND: hwnd } }))[0];

const askForWindows = (options: ScriptOptions) =>
  linesOf(runEncoded('list-windows', options)).flatMap(parseWindow);

function readWindows(system: SystemCalls, isWanted: (window: Handle) => boolean): WindowRecord[] {
  const foreground = system.foregroundWindow();
  const describe = (window: Handle) => ({
    hwnd: String(window),
    title: system.titleOf(window).slice(0, TITLE_LENGTH),
    className: system.classOf(window),
    pid: system.processOf(window),
    ...placed(system.placeOf(window)),
    isMinimized: system.isMinimized(window),
    isForeground: window === foreground,
  });
  return system.topLevelWindows().filter(isWanted).map(describe);
}

const placed = (rect: Rectangle) => ({
  rect,
  centerX: Math.round(rect.x + rect.width / 2),
  centerY: Math.round(rect.y + rect.height / 2),
});

const linesOf = (output: string) => output.split(/\r?\n/).filter(line => line.trim());

/** What can't be read as a number counts as 0. */
const numberOf = (value: unknown) => (Number.isFinite(Number(value)) ? Number(value) : 0);

/** Only the title may hold the separator. */
function parseWindow(line: string): WindowRecord[] {
  const fields = line.split('|');
  if (fields.length < 8) return [];
  const [hwnd, ...others] = fields as [string, ...string[]];
  const title = others.splice(0, Math.max(1, others.length - 8)).join('|');
  const [className = '', pid, x, y, width, height, minimized, foreground] = others;
  const rect = { x: numberOf(x), y: numberOf(y), width: numberOf(width), height: numberOf(height) };
  return [
    {
      hwnd,
      title,
      className,
      pid: numberOf(pid),
      ...placed(rect),
      isMinimized: minimized === '1',
      isForeground: foreground === '1',
    },
  ];
}

/** The window that a tool's parameters name: by handle, else by a part of the title, else the one in front. */
export function resolveTargetWindow(params: TargetParams, options: TargetOptions = {}): Target {
  const hwnd = String(params.hwnd ?? '').trim();
  const title = String(params.windowTitle || params.title || '').trim();
  const explicit = hwnd || title;
  if (!explicit && options.requireExplicit) {
    return missing('MISSING_TARGET', '需要指定 hwnd 或 windowTitle（先用 window_mgmt list 查）。');
  }
  const windows = listWindows(options.timeoutMs);
  if (!explicit) return foregroundOf(windows);
  if (windows.length === 0) {
    return missing(
      'ENUM_FAILED',
      '窗口枚举失败（PowerShell 环境问题）。改用 process_mgmt list 或直接传坐标。',
    );
  }
  return hwnd ? withHandle(windows, hwnd) : withTitle(windows, title);
}

const found = (
  source: 'hwnd' | 'windowTitle' | 'foreground',
  window: WindowRecord,
  hint: string,
  choice = '',
): Target => ({
  ok: true,
  window,
  source,
  error: '',
  hint: hint + choice,
  choice,
});

const missing = (error: TargetError, hint: string): Target => ({
  ok: false,
  window: null,
  source: 'none',
  error,
  hint,
});

const located = ({ title, hwnd }: WindowRecord) => `已定位窗口「${title}」(${hwnd})。`;

function foregroundOf(windows: WindowRecord[]): Target {
  const window = windows.find(({ isForeground }) => isForeground);
  return window
    ? found('foreground', window, `未指定窗口，使用当前前台「${window.title}」。`)
    : missing('NO_FOREGROUND', '取不到当前前台窗口。用 window_mgmt list 查真实窗口再指定。');
}

function withHandle(windows: WindowRecord[], hwnd: string): Target {
  const window = windows.find(other => other.hwnd === hwnd);
  return window
    ? found('hwnd', window, located(window))
    : missing('HWND_NOT_FOUND', `句柄 ${hwnd} 不在可见窗口里（可能已关闭）。用 window_mgmt list 重新查。`);
}

/** Those whose title contains the text, whatever its case. */
export function windowsTitled(windows: WindowRecord[], title: string): WindowRecord[] {
  const wanted = title.toLowerCase();
  return windows.filter(window => window.title.toLowerCase().includes(wanted));
}

function withTitle(windows: WindowRecord[], title: string): Target {
  const [window, ...others] = windowsTitled(windows, title);
  if (window) {
    const choice = others.length ? `（共 ${others.length + 1} 个匹配，用了第一个）` : '';
    return found('windowTitle', window, located(window), choice);
  }
  const titles = windows.slice(0, SAMPLE).flatMap(other => other.title || []);
  return missing(
    'WINDOW_NOT_FOUND',
    `没找到标题含「${title}」的窗口。当前可见窗口：${titles.join(' / ')} —— 用上面列出的真实标题重试，或改用 hwnd。`,
  );
}

export function toModelWindow(window: WindowRecord): ModelWindow;
export function toModelWindow(window?: Partial<ModelWindow> | null): ModelWindow | null;
export function toModelWindow(window?: Partial<ModelWindow> | null): ModelWindow | null {
  if (!window) return null;
  const { x, y, width, height } = window.rect ?? ({} as Partial<Rectangle>);
  return {
    hwnd: String(window.hwnd ?? ''),
    pid: numberOf(window.pid),
    title: String(window.title ?? ''),
    rect: rounded({ x: numberOf(x), y: numberOf(y), width: numberOf(width), height: numberOf(height) }),
  };
}

/** In the system's order; none when Windows can't be asked. */
export const listMonitors = (timeoutMs = 15_000): Monitor[] =>
  directly(system => system.monitors()) ??
  linesOf(runEncoded('list-monitors', { timeoutMs })).flatMap(parseMonitor);

function parseMonitor(line: string): Monitor[] {
  const [name, x, y, width, height, primary] = line.split('|');
  if (name === undefined || primary === undefined) return [];
  return [
    {
      name,
      x: numberOf(x),
      y: numberOf(y),
      width: numberOf(width),
      height: numberOf(height),
      primary: primary.toLowerCase() === 'true',
    },
  ];
}

export const monitorAt = (px: number, py: number, monitors = listMonitors()): Monitor | null =>
  monitors.find(({ x, y, width, height }) => px >= x && px < x + width && py >= y && py < y + height) ?? null;
