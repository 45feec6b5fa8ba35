// The tool that reads what is longer than the screen: it scrolls and takes a picture with its text, several times.
import { attempt } from '../../../common/attempt';
import { endIfCancelled } from '../../../common/heartbeat';
import { sleep } from '../../../common/sleep';
import type { ParametersOf, ToolResult } from '../../../common/tool-types';
import { between, centreOf } from '../gui/display-picture';
import { diffRatio } from '../gui/pixel-diff';
import { PLACE_PROPERTIES, type Rectangle } from '../gui/rectangle';
import { humanizedScroll, physicalClick } from '../gui/rpa_click';
import { checkScrolled, checkWheel, coverOf } from '../gui/window-check';
import { prepareWindow } from '../gui/window-prepare';
import { defineTool } from './tool-sdk';
import screenshotTool from './workspace_screenshot';

const DEFAULT_COUNT = 3;
const MAX_COUNT = 8;
const DEFAULT_SCROLL_AMOUNT = 3;
const MAX_SCROLL_AMOUNT = 10;
const SETTLE_MS = 600;
/** Of a whole window: what a blinking caret may do, and no more. */
const SAME_PICTURE = 0.0001;

const parameters = {
  type: 'object',
  properties: {
    hwnd: {
      type: 'string',
      description:
        'Window handle to capture (from window_mgmt list). Captures that window region for the whole scroll sequence.',
    },
    windowTitle: {
      type: 'string',
      description: 'Window title substring to capture. Use hwnd if the title changes.',
    },
    region: {
      type: 'object',
      description:
        '🚨必填：要滚动+截图的目标区域 {x, y, width, height}，PHYSICAL 屏幕像素。先估目标区域在屏幕上的位置（可先用 workspace_screenshot 截全屏确认布局），只框你需要的内容区。',
      properties: PLACE_PROPERTIES,
    },
    direction: {
      type: 'string',
      enum: ['up', 'down'],
      description:
        '滚动方向：up=往上滚（往更早的内容翻，看聊天记录常这样）、down=往下滚（从最近/顶部开始）。默认 down。',
    },
    count: {
      type: 'number',
      minimum: 1,
      maximum: MAX_COUNT,
      description: '截图张数（默认 3，最多 8）。每张=滚 scroll_amount 格后的新一屏。',
    },
    scroll_amount: {
      type: 'number',
      minimum: 1,
      maximum: MAX_SCROLL_AMOUNT,
      description: '每次滚动多少格（默认 3，微信一格约滚 3 行）。',
    },
  },
} as const;

type Params = ParametersOf<typeof parameters>;

export default defineTool({
  name: 'workspace_scroll_capture',
  description: 'Auto-scroll a region and capture N screenshots with OCR text.',
  risk: 'danger',
  timeoutMs: 600_000,
  concurrencySafe: false,
  parameters,
  async run(params, ctx) {
    const { region, window, shot } = await findTarget(params);
    const direction = params.direction ?? 'down';
    const count = between(Math.round(params.count || DEFAULT_COUNT), 1, MAX_COUNT);
    const amount = between(Math.round(params.scroll_amount || DEFAULT_SCROLL_AMOUNT), 1, MAX_SCROLL_AMOUNT);

    // The wheel turns what lies under the pointer.
    const { x, y } = centreOf(region);
    await physicalClick(x, y, 'move').catch(() => {});
    const shots: Shot[] = [];
    let cover: string | undefined;
    for (let pass = 1; pass <= count; pass++) {
      endIfCancelled(ctx);
      const result = await screenshotTool.run({ ...shot, ocr: true });
      if (result['base64']) shots.push({ index: pass, result });
      if (window) cover ??= await coverOf(window).catch(() => undefined);
      attempt(() =>
        ctx?.progress?.({ tool: 'workspace_scroll_capture', phase: 'progress', step: pass, total: count }),
      );
      if (pass === count) break;
      await checkWheel(window);
      await humanizedScroll(direction === 'up' ? amount : -amount, { ctx });
      await checkScrolled(window);
      await sleep(SETTLE_MS);
    }
    if (shots.length === 0) throw new Error('滚动连拍未拍到任何截图，请确认 region 在屏幕范围内。');
    const { hint, ...description } = await describe(shots, direction, window !== null);
    return { ...description, hint: cover ? `【窗口被挡住】${cover}${hint}` : hint };
  },
});

/** What is scrolled, and how its picture is asked for: a window may lie on any display and move meanwhile. */
async function findTarget({ region, hwnd, windowTitle }: Params) {
  if (!region && (hwnd || windowTitle)) {
    const { window, error } = await prepareWindow({ hwnd, windowTitle });
    if (window) return { region: window.rect, window, shot: { hwnd: window.hwnd } };
    throw new Error(
      `传了窗口但没找到它（${error || 'WINDOW_NOT_FOUND'}）。先用 window_mgmt list 确认真实 hwnd/标题，或直接传 region:{x,y,width,height}。`,
    );
  }
  if (region && isPlace(region)) return { region, window: null, shot: { bounds: region } };
  throw new Error(
    '滚动连拍必须给 region（{x,y,width,height}，物理像素）或传 hwnd/windowTitle 让工具自己算。先截全屏确认布局再框区域。',
  );
}

const isPlace = (region: object): region is Rectangle => {
  const { x, y, width, height } = region as Rectangle;
  return [x, y, width, height].every(Number.isFinite) && width > 0 && height > 0;
};

interface Shot {
  /** The pass that took it, from 1. */
  index: number;
  result: ToolResult;
}

const textOf = ({ result }: Shot) => (result['ocr'] as { text?: string } | undefined)?.text;

/** By their texts. Where there is none to go by, the pictures tell. */
async function areSame(a: Shot, b: Shot): Promise<boolean> {
  if (textOf(a) || textOf(b)) return textOf(a) === textOf(b);
  const [before, after] = await Promise.all([a, b].map(pixelsOf));
  return diffRatio(before, after) < SAME_PICTURE;
}

async function pixelsOf({ result }: Shot): Promise<Buffer> {
  const { default: sharp } = await import('sharp');
  return sharp(Buffer.from(String(result['base64']), 'base64'))
    .ensureAlpha()
    .raw()
    .toBuffer();
}

async function describe(shots: Shot[], direction: string, isWholeWindow: boolean) {
  const count = shots.length;
  const pairs = shots.slice(1).map((shot, index) => areSame(shots[index]!, shot));
  const unchangedScreens = (await Promise.all(pairs)).filter(Boolean).length;
  const sized = shots.find(({ result }) => result['screenPhysicalSize']);
  return {
    success: true,
    images: shots.map(({ result: { base64, mime, bounds } }) => ({ base64, mime, bounds })),
    screens: shots.map(({ index, result: { ocr = null, bounds = null, tempPath = null, mime } }) => ({
      index,
      ocr,
      bounds,
      tempPath,
      mime,
    })),
    count,
    direction,
    screenPhysicalSize: sized?.result['screenPhysicalSize'] ?? { width: 0, height: 0 },
    unchangedScreens,
    ...(unchangedScreens > 0
      ? endReached(count, unchangedScreens, isWholeWindow)
      : allDifferent(count, direction)),
  };
}

/** A window may have columns that scroll by themselves. */
const OTHER_COLUMN =
  '滚轮只滚指针下面的那一栏（按窗口滚时是窗口正中的那一栏）：要滚的是另一栏，就改传 region 只框那一栏。';

const endReached = (count: number, unchanged: number, isWholeWindow: boolean) => ({
  hint: `【已拍 ${count} 屏，但其中 ${unchanged} 屏与前一张相同】说明已经滚到底/到顶（或方向滚反）。**不要再继续滚了** —— 内容已经拍全，直接看这些图判断即可。${isWholeWindow ? OTHER_COLUMN : ''}`,
  note: `滚动 ${unchanged} 次后画面未变化（截图内容与前一张相同），可能是方向滚反/滚到顶了或 region 不在滚动区域。已返回 ${count} 张截图。`,
});

const allDifferent = (count: number, direction: string) => ({
  hint: `【已拍 ${count} 屏全不同】长内容应该都拍到了。按第 1~${count} 屏顺序看即可；**如果还想要更多，再调一次本工具会从当前位置继续**。注意：本工具已包含画面，不用再单独 workspace_screenshot。`,
  note: `已返回 ${count} 张截图，按第 1 屏~第 ${count} 屏排序（direction=${direction}）。`,
});
