// Brings a window to the front, out of the task bar too: the one way that every feature takes.
import { runAsFile } from './powershell';
import { directly, type Handle, onOneLine, SHOW, type SystemCalls } from './system-calls';

export interface WakeTarget {
  /** The process's main window is meant. */
  pid?: number | string | null;
  hwnd?: number | string | null;
  /** A part of the title, whose case matters. */
  title?: string | null;
}

const CHANGE_MS = 250;
const SCRIPT = { timeoutMs: 8000, maxBytes: 4 * 1024 * 1024 };

type Sign = keyof WakeTarget;
type Find = (system: SystemCalls, value: string) => Handle | undefined;

const FIND: Record<Sign, Find> = {
  pid: (system, pid) =>
    system
      .topLevelWindows()
      .find(
        window =>
          system.processOf(window) === Number(pid) && system.isVisible(window) && !system.ownerOf(window),
      ),
  hwnd: (_system, hwnd) => BigInt(hwnd),
  title: (system, wanted) =>
    system
      .topLevelWindows()
      .find(window => system.isVisible(window) && system.titleOf(window).trim().includes(wanted)),
};

/**
 * True when there is such a window and it was offered the foreground, which Windows may still refuse. The first that is
 * given of process, handle and title counts alone.
 */
export function wakeWindow(target: WakeTarget): boolean {
  const sign = (['pid', 'hwnd', 'title'] as const).find(name => isGiven(name, target[name]));
  if (!sign) return false;
  const value = onOneLine(String(target[sign]));
  if (sign !== 'title' && !/^-?\d+$/.test(value)) return false;
  return directly(system => wake(system, FIND[sign](system, value))) ?? wakeByScript(sign, value);
}

const isGiven = (sign: Sign, value: WakeTarget[Sign]) =>
  Boolean(value) && (sign === 'title' || Number(value) !== 0);

function wake(system: SystemCalls, window: Handle = 0): boolean {
  if (!system.isWindow(window)) return false;
  unveil(system, window);
  system.bringForward(window);
  pause(CHANGE_MS);
  return true;
}

/** Windows' own "Restore" would also shrink a maximised window. */
export function unveil(system: SystemCalls, window: Handle): void {
  if (system.isMinimized(window)) system.show(window, SHOW.restore);
  else if (!system.isVisible(window)) system.show(window, SHOW.asItIs);
}

/** Callers measure the window right after. */
const pause = (ms: number) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);

const wakeByScript = (sign: Sign, value: string) =>
  runAsFile('wake-window', 'vqr-wake-', { ...SCRIPT, data: { VQR_SIGN: sign, VQR_VALUE: value } }).includes(
    'WAKE_OK',
  );
