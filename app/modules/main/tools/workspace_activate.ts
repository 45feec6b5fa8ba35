// The tool that brings a window to the front and looks whether it got there.
import type { ParametersOf } from '../../../common/tool-types';
import { refusal } from '../gui/refusal';
import { foregroundWindow, isForeground } from '../gui/window-actions';
import { listWindows, type ModelWindow, resolveTargetWindow, toModelWindow } from '../gui/window-target';
import { wakeWindow } from '../gui/window-wake';
import { defineTool } from './tool-sdk';

const FOREGROUND_MS = 4000;
const LISTING_MS = 8000;

const parameters = {
  type: 'object',
  properties: {
    windowTitle: {
      type: 'string',
      description: 'Window title substring to find and activate (e.g. "Chrome", "Edge", "记事本")',
    },
    hwnd: {
      type: 'string',
      description:
        'Window handle from window_mgmt list. More reliable than windowTitle (titles change when files are saved).',
    },
    pid: {
      type: 'number',
      description: 'Process ID whose main window to activate (from process_mgmt list or rpa_uia pid field)',
    },
  },
} as const;

/** What the window is known by. */
interface Wanted {
  /** Empty when only its process is known. */
  hwnd: string;
  title: string;
  pid: number;
  /** As the caller named it. */
  target: string;
}

export default defineTool({
  name: 'workspace_activate',
  description: 'Bring a window to the foreground and restore it if minimized.',
  risk: 'write',
  timeoutMs: 60_000,
  concurrencySafe: false,
  parameters,
  run(params) {
    const wanted = identify(params);
    if ('success' in wanted) return wanted;
    const { hwnd, pid, target } = wanted;
    const success = wakeWindow(hwnd ? { hwnd } : { pid });
    const front = foregroundWindow(FOREGROUND_MS);
    const verified = isForeground(wanted, front);
    const window = find(wanted);
    return {
      success,
      activated: success,
      target,
      effect_verified: verified,
      effect_method: 'foreground-check',
      foreground_title: front.title,
      window,
      hint: conclusion(success, verified, front.title) + (window ? placeOf(window) : ''),
      note: success
        ? '窗口已还原并带到前台'
        : '未找到有效窗口（可能已关闭/标题不匹配），请先 process_mgmt list 或 rpa_uia 确认真实窗口',
    };
  },
});

/** A handle stands for its window, however many others have the same title. */
function identify(params: ParametersOf<typeof parameters>): Wanted | ReturnType<typeof refusal> {
  const title = params.windowTitle ?? '';
  const pid = params.pid ?? 0;
  const hwnd = (params.hwnd ?? '').trim();
  if (hwnd) {
    const target = resolveTargetWindow({ hwnd }, { requireExplicit: true });
    if (!target.ok) return refusal(target.error, target.hint, `${target.hint} 也可以改用 windowTitle 传。`);
    const known = target.window.title || title;
    return { hwnd, title: known, pid, target: `hwnd=${hwnd} title="${known}"` };
  }
  if (pid) return { hwnd, title, pid, target: `pid=${pid}` };
  if (title) {
    const { window } = resolveTargetWindow({ windowTitle: title }, { requireExplicit: true });
    return { hwnd: window?.hwnd ?? '', title, pid, target: `title="${title}"` };
  }
  return refusal(
    'MISSING_TARGET',
    '缺少定位参数：请传 hwnd、windowTitle 或 pid',
    '先用 window_mgmt list 拿到真实 hwnd/标题，或 process_mgmt list 拿 pid，再传进来。',
  );
}

function find({ hwnd, title, pid }: Wanted): ModelWindow | null {
  if (hwnd || title) return toModelWindow(resolveTargetWindow({ hwnd, windowTitle: title }).window);
  return toModelWindow(listWindows(LISTING_MS).find(window => window.pid === pid));
}

function conclusion(isWoken: boolean, isInFront: boolean | null, front: string): string {
  if (!isWoken) {
    return '【激活失败】没找到匹配的窗口（可能已关闭，或标题不完整）。先用 process_mgmt list / rpa_uia 确认真实的窗口标题，再来激活。';
  }
  if (isInFront === null) {
    return '【激活已调用】无法确认是否真的到了前台（读不到前台窗口标题）。如果接着操作失败，先补一次 activate 或手动点一下窗口。';
  }
  return isInFront
    ? `【已确认到前台】当前前台就是目标窗口（${front}）。可以直接进行点击/输入，不用截图确认。`
    : `【可能没抢到前台】激活 API 说成功了，但当前前台是「${front}」而不是目标。Windows 前台锁可能拒绝了切换。建议：再调一次 activate，或先点一下目标窗口再操作。**不要在没确认的情况下直接 click/type，会打到错误的窗口上。**`;
}

const placeOf = ({ hwnd, rect: { x, y, width, height } }: ModelWindow) =>
  ` 窗口位置 (${x},${y})，大小 ${width}×${height}。要截这个窗口直接传 workspace_screenshot({hwnd:"${hwnd}"})，**不要自己算 bounds**。`;
