// The tool that lists the windows on the desktop, tells how one of them stands, and changes that.
import { messageOf } from '../../../common/error-text';
import type { ParametersOf } from '../../../common/tool-types';
import { rounded, sidesOf } from '../gui/rectangle';
import {
  type FoundWindow,
  findWindow,
  forceToFront,
  foregroundWindow,
  isForeground,
  listProcesses,
  moveWindow,
  showWindow,
} from '../gui/window-actions';
import { listWindows, resolveTargetWindow, toModelWindow, topLevelWindow } from '../gui/window-target';
import { wakeWindow } from '../gui/window-wake';
import { defineTool } from './tool-sdk';

const LISTING_MS = 15_000;

const parameters = {
  type: 'object',
  properties: {
    action: {
      type: 'string',
      description:
        '要做的操作：focus=聚焦到前台 / minimize=最小化 / maximize=最大化 / resize=调整位置大小 / list=列出所有窗口（每个带 rect 窗口矩形）/ state=查单个窗口完整状态（rect+是否前台+是否最小化）',
    },
    title: {
      type: 'string',
      description: '目标窗口标题（支持部分匹配，写窗口标题里的一小段即可）',
    },
    hwnd: {
      type: 'string',
      description: '目标窗口句柄（list 返回的 hwnd 原样传；比 title 更精确，pid 定位失效时用它）',
    },
    x: { type: 'number', description: '（action=resize 时用）新位置的横向坐标' },
    y: { type: 'number', description: '（action=resize 时用）新位置的纵向坐标' },
    width: { type: 'number', description: '（action=resize 时用）新宽度' },
    height: { type: 'number', description: '（action=resize 时用）新高度' },
  },
  required: ['action'],
} as const;

type Params = ParametersOf<typeof parameters>;

/** What is done to one window. The result comes behind the action and the window's title and handle. */
const ACTIONS = new Map<string, (window: FoundWindow, params: Params) => object | Promise<object>>([
  ['focus', focus],
  ['minimize', async ({ hwnd }) => ({ success: await showWindow(hwnd, 'minimize') })],
  ['maximize', async ({ hwnd }) => ({ success: await showWindow(hwnd, 'maximize') })],
  ['restore', async ({ hwnd }) => ({ success: await showWindow(hwnd, 'restore') })],
  ['resize', resize],
]);

export default defineTool({
  name: 'window_mgmt',
  description: 'Manage windows: focus, minimize, maximize, resize, or list them all.',
  risk: 'danger',
  timeoutMs: 600_000,
  concurrencySafe: false,
  parameters,
  async run(params) {
    const action = params.action || 'list';
    const fail = (result: string) => ({ action, success: false, result });
    try {
      if (action === 'list') return list();
      if (action === 'state') return state(params);
      const { hwnd, title } = params;
      if (!hwnd && !title) return fail('需要指定窗口标题（title）或窗口句柄（hwnd）');
      const window = findWindow(hwnd ?? '', title ?? '');
      if (!window) return fail(`未找到窗口: ${hwnd || title}`);
      const change = ACTIONS.get(action);
      if (!change) return fail(`未知操作: ${action}`);
      return { action, title: window.title, hwnd: window.hwnd, ...(await change(window, params)) };
    } catch (error) {
      return fail(`窗口操作失败: ${messageOf(error)}`);
    }
  },
});

function list() {
  const records = listWindows(LISTING_MS);
  if (records.length === 0) {
    return {
      action: 'list',
      success: false,
      error_code: 'ENUM_FAILED',
      count: 0,
      windows: [],
      result: '未枚举到任何可见窗口（PowerShell 执行可能失败）',
      hint: '一个窗口都没枚举到 —— 可能是 PowerShell 执行环境问题。改用 process_mgmt list 看进程，或 rpa_uia 直接枚举控件。',
    };
  }
  const pids = [...new Set(records.map(({ pid }) => pid))].filter(Boolean);
  const names = new Map(listProcesses(pids).map(({ pid, name }) => [pid, name]));
  const windows = records.map(({ className: _, ...record }) => ({
    ...record,
    process: names.get(record.pid) ?? '',
  }));
  const front = windows.find(({ isForeground }) => isForeground);
  const hint = [
    `【已枚举】共 ${windows.length} 个可见窗口，每个都有真实标题、hwnd 和**窗口矩形 rect**。`,
    front ? `当前前台是「${front.title}」。` : '',
    '要操作某个窗口就用它给出的 title 或 hwnd（**别自己拼标题，会匹配不到**）。要截这个窗口就传 workspace_screenshot({hwnd:"..."})，**不要自己算 bounds**。focus 之后看 effect_verified 确认是否真到前台。',
  ].join('');
  return { action: 'list', count: windows.length, windows, hint };
}

function state(params: Params) {
  const { ok, window, source, error, hint } = resolveTargetWindow(params, { requireExplicit: true });
  if (!ok) return { action: 'state', success: false, error_code: error, result: hint, hint };
  const { title, hwnd, rect, isMinimized, isForeground, className } = window;
  const words = [
    `【窗口状态】「${title}」位置 (${rect.x},${rect.y})，大小 ${rect.width}×${rect.height}`,
    isForeground ? '，**当前在前台**' : '，不在前台（要操作先 focus）',
    isMinimized ? '，**已最小化**（先 focus 还原）' : '',
    `。要截这个窗口传 workspace_screenshot({hwnd:"${hwnd}"})。`,
  ];
  return {
    action: 'state',
    success: true,
    window: toModelWindow(window),
    source,
    isMinimized,
    isForeground,
    className,
    hint: words.join(''),
  };
}

async function focus({ hwnd, title }: FoundWindow) {
  const success = wakeWindow({ hwnd }) || (await forceToFront(hwnd));
  const foreground = foregroundWindow();
  const { title: front } = foreground;
  const verified = isForeground({ hwnd, title }, foreground);
  return {
    success,
    result: success ? '窗口已带到前台' : '激活失败（窗口可能已关闭）',
    effect_verified: verified,
    effect_method: 'foreground-check',
    foreground_title: front,
    hint: success
      ? focusHint(verified, front)
      : '【激活失败】窗口可能已关闭。先用 window_mgmt list 确认真实标题/hwnd。',
  };
}

function focusHint(verified: boolean | null, front: string): string {
  if (verified === null) return '【激活已调用】无法确认是否真到前台。若后续操作失败，补一次 focus。';
  return verified
    ? `【已确认到前台】当前前台就是「${front}」。可以直接点击/输入，不用截图确认。`
    : `【可能没抢到前台】API 说成功了，但当前前台是「${front}」。Windows 前台锁可能拒绝了切换 ⇒ **先再调一次 focus 或手动点一下窗口，别直接 click/type**（会打到错误窗口）。`;
}

/** A minimised window would stay so, and others have a least or a fixed size. */
async function resize({ hwnd }: FoundWindow, { x, y, width, height }: Params) {
  const place = { x: x ?? 0, y: y ?? 0, width: width || 800, height: height || 600 };
  if (topLevelWindow(hwnd)?.isMinimized) await showWindow(hwnd, 'restore');
  const success = await moveWindow(hwnd, place);
  const now = topLevelWindow(hwnd)?.rect;
  const isThere = now && sidesOf(now) === sidesOf(rounded(place));
  return {
    success,
    ...place,
    effect_verified: isThere ?? null,
    effect_method: 'window-rect',
    hint: now
      ? `${isThere ? '【已确认】' : '【与要求的不同】'}窗口现在位于 (${now.x},${now.y})，大小 ${now.width}×${now.height}。`
      : '',
  };
}
