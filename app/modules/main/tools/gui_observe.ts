// The tool that tells which elements a part of the screen has, numbered for a click. It looks at them in three ways:
// by the system's own list, by the shapes in a picture of them, and by the text in it.
import { rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { NativeImage } from 'electron';
import { isRecord } from '../../../common/is-record';
import type { ParametersOf } from '../../../common/tool-types';
import { describeControls } from '../gui/described-controls';
import { lookAt, pngOf, regionOf, rgbOf } from '../gui/display-picture';
import { type Observed, observedBy, store } from '../gui/element-cache';
import { buildHint, type FusedElement, fuse } from '../gui/gui-fuse';
import { observationStages } from '../gui/observation-stages';
import { measureElementsAside } from '../gui/pixel-work';
import { isInSight, type Rectangle } from '../gui/rectangle';
import { displayPlaces } from '../gui/screen-map';
import { type ModelWindow, resolveTargetWindow, toModelWindow } from '../gui/window-target';
import { conversationOf } from '../permissions/read-before-write';
import ocrTool from './ocr';
import { defineTool } from './tool-sdk';

const DEFAULT_ELEMENTS = 40;
const MAX_CONTROLS = 200;

const parameters = {
  type: 'object',
  properties: {
    bounds: {
      type: 'object',
      description:
        '**强烈建议传**：要观察的区域（虚拟桌面物理像素）。不传 = 整个主屏，后果有三：① measure 失效（它需要单一背景，整屏做不到）⇒ 只剩 UIA 和 OCR，纯图标按钮认不出；② 聊天内容、正文会灌满结果（OCR 每一行都算一个元素）；③ 慢 3~5 倍（整屏 OCR 约 5 秒，小区域约 1 秒）。**只框目标元素所在的那一条**：找会话列表就框列表那一列，找菜单栏就框侧边那一条，找工具栏就框顶部那一条。不清楚布局时，先不传 bounds 调一次看整体，再框住目标调第二次。',
      properties: {
        x: { type: 'number', description: '左边缘（物理像素）' },
        y: { type: 'number', description: '上边缘（物理像素）' },
        width: { type: 'number', description: '宽度（物理像素）' },
        height: { type: 'number', description: '高度（物理像素）' },
      },
    },
    windowTitle: {
      type: 'string',
      description:
        'UIA 要枚举哪个窗口的控件（标题的一部分）。**不传则 UIA 这一路完全不跑（零结果，不只是慢）**，菜单、按钮、列表项等标准控件就只能靠像素猜。知道标题就一定要传：这是三路都生效的前提。',
    },
    skipOcr: {
      type: 'boolean',
      description: '跳过 OCR：省约 1~5 秒，但所有元素都没有名字。只在只要位置时用。',
    },
    skipMeasure: {
      type: 'boolean',
      description: '跳过像素测量：几乎没有用处，只省约 30 毫秒，而图标按钮的框只能靠它得到。',
    },
    maxElements: { type: 'number', description: '最多返回多少个元素，默认 40。' },
  },
} as const;

/** Those that are not declared are for callers within the program. */
type Params = ParametersOf<typeof parameters> & { hwnd?: unknown; axis?: unknown };

type Request = Params & { seenIn: Observed; conversation: string };

/** The picture of a region of the screen. */
interface View {
  picture: NativeImage;
  region: Rectangle;
}

type Stages = ReturnType<typeof observationStages>;

export default defineTool({
  name: 'gui_observe',
  description:
    'Observe a screen region in one call: returns a numbered list of clickable elements with labels and exact coordinates, fused from UIA, measure and OCR. 必须传 bounds 框住目标区域，三路才都生效；不传 bounds 时 measure 失效，认不出纯图标按钮。',
  risk: 'safe',
  timeoutMs: 60_000,
  concurrencySafe: false,
  parameters,
  async run(params: Params, ctx) {
    const stages = observationStages();
    const request = { ...params, seenIn: observedBy(params), conversation: conversationOf(ctx) };
    const listed = params.hwnd || params.windowTitle ? await listControls(params, stages) : [];
    const wanted = regionOf(params.bounds);
    const controls = wanted ? listed.filter(isIn(wanted)) : listed;
    const view = await stages.run('screenshot', () => lookAt(wanted));
    if (!view) return withoutPicture(controls, request, stages);
    const boxes = params.skipMeasure ? [] : await measureBoxes(view.picture, params.axis, stages);
    const text = params.skipOcr ? {} : await readWords(view.picture, stages);
    const sources = { uia: controls, measure: boxes, ...text, map: mapOf(view), displays: displayPlaces() };
    const fused = (await stages.run('fuse', () => fuse(sources))) ?? fuse({});
    return describe(fused, view, request, stages);
  },
});

async function listControls({ hwnd, windowTitle }: Params, stages: Stages): Promise<unknown[]> {
  const request = { hwnd: String(hwnd ?? ''), windowTitle, maxCount: MAX_CONTROLS };
  const listing = await stages.run('uia', () => describeControls(request).catch(() => undefined));
  return listing?.controls ?? [];
}

/** Goes by a control's centre: that is where a click on it lands. */
const isIn = (region: Rectangle) => (control: unknown) =>
  isRecord(control) && isInSight(Number(control['cx']), Number(control['cy']), [region]);

const listOf = (value: unknown) => (Array.isArray(value) ? value : []);

async function measureBoxes(picture: NativeImage, axis: unknown, stages: Stages) {
  const { width, height } = picture.getSize();
  const way = axis === 'horizontal' ? 'horizontal' : 'vertical';
  const measure = async () => measureElementsAside(await rgbOf(picture), width, height, { axis: way });
  return (await stages.run('measure', measure))?.boxes ?? [];
}

async function readWords(picture: NativeImage, stages: Stages) {
  const random = Math.floor(Math.random() * 10_000);
  const imagePath = join(tmpdir(), `vqr-observe-${Date.now()}-${random}.png`);
  const read = async () => {
    await writeFile(imagePath, await pngOf(picture));
    return ocrTool.run({ imagePath });
  };
  try {
    const reading = await stages.run('ocr', read);
    return { ocr: listOf(reading?.['words']), ocrProblem: reading?.error?.message };
  } finally {
    await rm(imagePath, { force: true }).catch(() => {});
  }
}

/** How places in the picture become places on the screen. Electron's pictures may be a pixel wider than asked for. */
function mapOf({ picture, region }: View) {
  const { width, height } = picture.getSize();
  const isAlmostWhole = [width / region.width, height / region.height].every(s => Math.abs(s - 1) < 0.02);
  return { scale: isAlmostWhole ? 1 : region.width / width, offsetX: region.x, offsetY: region.y };
}

/** The system's own list stands alone when there is no picture. */
function withoutPicture(controls: unknown[], { windowTitle, seenIn, conversation }: Request, stages: Stages) {
  const rest = { partial_errors: stages.problems, timings_ms: stages.timings() };
  if (controls.length === 0) {
    return {
      success: false,
      error_code: 'NO_IMAGE',
      error: '截图失败且无 UIA 结果',
      hint: '屏幕捕获失败。建议：① 确认桌面端有屏幕录制权限 ② 先 workspace_activate 激活目标窗口再重试。',
      ...rest,
    };
  }
  const elements = fuse({ uia: controls, displays: displayPlaces() }).elements.map(
    ({ id, label, cx, cy, source, kind, controlType }) => ({
      id,
      label,
      cx,
      cy,
      source,
      kind,
      controlType,
    }),
  );
  const count = elements.length;
  return {
    success: true,
    elements,
    count,
    stats: { uia: controls.length, measure: 0, ocr: 0, fused: count },
    confidence: 'medium',
    clickable: store(elements.map(named), windowTitle, seenIn, conversation),
    hint: `【仅 UIA】截图失败，只有 UIA 那一路可用。共 ${count} 个标准控件（自绘界面的内容探不到）。点第 N 个用 workspace_click({element_id: N})。`,
    ...rest,
  };
}

/** As the cache calls what the model sees as a label. */
const named = <Element extends { label: string }>(element: Element) => ({ ...element, name: element.label });

const NO_RECTANGLE = 'UIA 控件只暴露中心点，没有宽高。用 cx/cy 定位即可（不要拿 rect 当尺寸）。';

function numbered(element: FusedElement) {
  const { rect } = element;
  const hasSize = rect.width > 1 && rect.height > 1;
  return {
    element_id: element.id,
    ...element,
    rect: hasSize ? rect : null,
    ...(!hasSize && { rectNote: NO_RECTANGLE }),
  };
}

function describe(
  fused: ReturnType<typeof fuse>,
  { picture, region }: View,
  request: Request,
  stages: Stages,
) {
  const { maxElements, windowTitle, hwnd, seenIn, conversation } = request;
  const most = maxElements && maxElements > 0 ? Math.floor(maxElements) : DEFAULT_ELEMENTS;
  const shown = fused.elements.slice(0, most);
  const elements = shown.map(numbered);
  const { window } = resolveTargetWindow(hwnd ? { hwnd } : { windowTitle });
  const { stats, confidence, degraded } = fused;
  const hint = buildHint({ elements: shown, stats, confidence, degraded });
  return {
    success: true,
    elements,
    count: elements.length,
    totalCount: fused.elements.length,
    truncated: fused.elements.length > elements.length,
    window: toModelWindow(window),
    stats,
    confidence,
    degraded,
    clickable: store(elements.map(named), windowTitle, seenIn, conversation),
    hint: hint + (window ? placeHint(toModelWindow(window)) : ''),
    image_size: picture.getSize(),
    region,
    timings_ms: stages.timings(),
    ...(stages.problems.length > 0 && { partial_errors: stages.problems }),
  };
}

const placeHint = ({ rect: { x, y, width, height }, hwnd }: ModelWindow) =>
  ` 窗口位置 (${x},${y})，大小 ${width}×${height}。要截这个窗口直接传 workspace_screenshot({hwnd:"${hwnd}"}），**不要自己算 bounds**。`;
