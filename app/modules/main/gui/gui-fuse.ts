// Fuses what the system, the pixels and the text of a window tell into one numbered list: then a model picks a number
// and never has to weigh coordinates. Measured boxes carry the list, words name them, and standard controls join in.
import { isRecord } from '../../../common/is-record';
import { isInSight, type Rectangle } from './rectangle';

/** Above this overlap a box is taken for a control that is listed already. */
export const IOU_MERGE_THRESHOLD = 0.1;

/** Physical pixel = picture's pixel × scale + offset. */
export interface PictureMap {
  scale?: number;
  offsetX?: number;
  offsetY?: number;
}

/** Controls come in physical pixels, boxes and words in those of the picture. Entries without a place are left out. */
export interface Sources {
  uia?: unknown;
  measure?: unknown;
  ocr?: unknown;
  /** Why no text could be looked for. */
  ocrProblem?: string | undefined;
  map?: PictureMap | null;
  /** In physical pixels. What lies on none of them is left out. */
  displays?: Rectangle[];
}

export interface FusedElement {
  /** From 1 on, in the order of the list. */
  id: number;
  label: string;
  cx: number;
  cy: number;
  source: 'uia' | 'measure' | 'measure+ocr' | 'ocr';
  kind: 'control' | 'box' | 'text';
  controlType: string;
  /** Of a control only its centre. */
  rect: Rectangle;
  /** Words by themselves may be anything, so they don't count, but those side by side in a box are its entries. */
  clickable: boolean;
}

export interface Fusion {
  elements: FusedElement[];
  stats: {
    uia: number;
    measure: number;
    ocr: number;
    fused: number;
    iouDropped: number;
    ocrAttached: number;
    ocrOrphans: number;
  };
  confidence: 'high' | 'medium' | 'low';
  /** What is missing, and what can't be told without it. */
  degraded: string[];
}

type Found = Omit<FusedElement, 'id'>;

export function fuse(sources: Sources): Fusion {
  const [controls, boxes, words] = [listOf(sources.uia), listOf(sources.measure), listOf(sources.ocr)];
  const toScreen = screenRectBy(sources.map);
  const isSeen = ({ cx, cy }: Found) => isInSight(cx, cy, sources.displays);

  const found = controls.filter(isRecord).flatMap(controlFrom).filter(isSeen);
  const centers = found.map(({ rect }) => rect);
  const measured = boxes.filter(isRecord).flatMap(box => boxFrom(box, toScreen));
  const kept = measured.filter(
    ({ rect }) => !centers.some(center => iou(rect, center) > IOU_MERGE_THRESHOLD),
  );
  const read = words.filter(isRecord).flatMap(word => wordFrom(word, toScreen));
  const bars = kept.filter(box => hasColumns(read.filter(word => isInside(word, box))));
  const entries = kept.filter(box => !bars.includes(box));
  const orphans: Found[] = [];
  for (const word of read) {
    if (nameBox(entries, word, read)) continue;
    orphans.push({ ...word, clickable: bars.some(bar => isInside(word, bar)) });
  }

  const elements = [...found, ...entries, ...orphans]
    .filter(isSeen)
    .map((element, index) => ({ id: index + 1, ...element }));
  return {
    elements,
    stats: {
      uia: controls.length,
      measure: boxes.length,
      ocr: words.length,
      fused: elements.length,
      iouDropped: measured.length - kept.length,
      ocrAttached: read.length - orphans.length,
      ocrOrphans: orphans.length,
    },
    confidence: (['low', 'medium', 'high'] as const)[Number(controls.length > 0) + Number(boxes.length > 0)]!,
    degraded: notesOn(controls.length, boxes.length, words.length, elements, sources.ocrProblem),
  };
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

const numberOr = (value: unknown, other: number): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : other;

function screenRectBy(map: PictureMap | null | undefined) {
  const given = numberOr(map?.scale, 1);
  const scale = given > 0 ? given : 1;
  const offsetX = numberOr(map?.offsetX, 0);
  const offsetY = numberOr(map?.offsetY, 0);
  return ({ x, y, width, height }: Rectangle): Rectangle => ({
    x: Math.round(x * scale + offsetX),
    y: Math.round(y * scale + offsetY),
    width: Math.round(width * scale),
    height: Math.round(height * scale),
  });
}

const textOr = (value: unknown) => (typeof value === 'string' ? value : '');

function controlFrom({ name, controlType, cx, cy }: Record<string, unknown>): Found[] {
  const [x, y] = [numberOr(cx, NaN), numberOr(cy, NaN)];
  const center = { x: Math.round(x), y: Math.round(y) };
  return [
    {
      label: textOr(name),
      cx: center.x,
      cy: center.y,
      source: 'uia',
      kind: 'control',
      controlType: textOr(controlType),
      rect: { ...center, width: 1, height: 1 },
      clickable: true,
    },
  ];
}

function boxFrom(box: Record<string, unknown>, toScreen: (rect: Rectangle) => Rectangle): Found[] {
  const { x0, y0, x1, y1 } = box;
  const x = numberOr(x0 ?? box['x'], NaN);
  const y = numberOr(y0 ?? box['y'], NaN);
  const width = numberOr(box['w'] ?? numberOr(x1, NaN) - numberOr(x0, NaN), 0);
  const height = numberOr(box['h'] ?? numberOr(y1, NaN) - numberOr(y0, NaN), 0);
  if (Number.isNaN(x + y) || width <= 0 || height <= 0) return [];
  const rect = toScreen({ x, y, width, height });
  const isBox = { source: 'measure', kind: 'box', controlType: '', clickable: true } as const;
  return [{ label: '', ...centerOf(rect), ...isBox, rect }];
}

const centerOf = ({ x, y, width, height }: Rectangle) => ({
  cx: Math.round(x + width / 2),
  cy: Math.round(y + height / 2),
});

function wordFrom(
  { text, x, y, w, h }: Record<string, unknown>,
  toScreen: (rect: Rectangle) => Rectangle,
): Found[] {
  const label = textOr(text).trim();
  if (!label) return [];
  const rect = toScreen({
    x: numberOr(x, 0),
    y: numberOr(y, 0),
    width: numberOr(w, 1) || 1,
    height: numberOr(h, 1) || 1,
  });
  const isWord = { source: 'ocr', kind: 'text', controlType: '', clickable: false } as const;
  return [{ label, ...centerOf(rect), ...isWord, rect }];
}

/**
 * Gives a word to the smallest box around its centre that has no name yet. A box with several lines may be several rows
 * of a list, so that its middle lies in another one: then the word's own place is the one to click.
 */
function nameBox(boxes: Found[], word: Found, words: Found[]): boolean {
  const area = ({ rect: { width, height } }: Found) => width * height;
  const around = boxes.filter(box => !box.label && isInside(word, box));
  const smallest = around.toSorted((a, b) => area(a) - area(b))[0];
  if (!smallest) return false;
  const { label, cx, cy } = word;
  const hasRows = hasLines(words.filter(other => isInside(other, smallest)));
  Object.assign(smallest, { label, source: 'measure+ocr', ...(hasRows && { cx, cy }) });
  return true;
}

/** Goes by the word's centre. */
const isInside = ({ rect: { x, y, width, height } }: Found, { rect }: Found) =>
  _contains(rect, x + width / 2, y + height / 2);

/** Whether some of the words stand side by side, as in a menu bar. */
const hasColumns = (words: Found[]) => words.some(word => words.some(other => isBeside(word, other)));

const hasLines = (words: Found[]) => words.some(word => words.some(other => !isOnLine(word, other)));

const isOnLine = (a: Found, b: Found) => Math.abs(a.cy - b.cy) < b.rect.height / 2;

const isBeside = (a: Found, b: Found) =>
  isOnLine(a, b) && Math.abs(a.cx - b.cx) > Math.max(a.rect.width, b.rect.width) / 2;

/** Edges count as inside. */
const _contains = ({ x, y, width, height }: Rectangle, px: number, py: number) =>
  width > 0 && height > 0 && x <= px && px <= x + width && y <= py && py <= y + height;

/** The share that two rectangles have in common of all that they cover. */
export function iou(a: Rectangle | null | undefined, b: Rectangle | null | undefined): number {
  if (!a || !b || !(a.width > 0 && a.height > 0 && b.width > 0 && b.height > 0)) return 0;
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  if (width <= 0 || height <= 0) return 0;
  const common = width * height;
  return common / (a.width * a.height + b.width * b.height - common);
}

function notesOn(
  controls: number,
  boxes: number,
  words: number,
  elements: FusedElement[],
  ocrProblem?: string,
): string[] {
  const notes: string[] = [];
  if (boxes === 0) {
    notes.push(
      'measure 未命中（背景不单一或区域太大）⇒ **纯图标按钮认不出**（没有文字的按钮/工具栏图标），建议传 bounds 框住目标区域后重试',
    );
  }
  if (controls === 0) {
    notes.push(
      'UIA 未命中（未传 windowTitle，或该程序是自绘界面如 Electron）⇒ **没有系统控件坐标**，元素来源只剩像素分析',
    );
  }
  if (words === 0) {
    const reason = ocrProblem ? `OCR 不可用（${ocrProblem}）` : 'OCR 未命中';
    notes.push(`${reason} ⇒ **元素没有名字**，只能靠位置和控件类型判断`);
  }
  const share = elements.filter(({ label }) => label).length / elements.length;
  if (share < 0.5) notes.push(`只有 ${Math.round(share * 100)}% 的元素有名字 ⇒ 大量元素要靠坐标/位置猜用途`);
  return notes;
}

const NOTHING_FOUND =
  '【融合失败】三路都没产出可点元素。可能原因：① 截图区域不对 ② 目标窗口未激活 ③ 该区域真的没有可点内容。建议先 workspace_activate 激活目标，再重试。';

/** A fusion, or what the caller has made of it. */
type Hinted = Partial<Omit<Fusion, 'elements'>> & {
  elements?: (Pick<FusedElement, 'label'> & { clickable?: boolean })[];
};

/** Tells the model what it got and how to use it. */
export function buildHint(fusion: Hinted | null | undefined, _windowTitle?: string): string {
  if (!fusion?.elements?.length) return NOTHING_FOUND;
  const { elements, stats, confidence, degraded } = fusion;
  const {
    uia = 0,
    measure = 0,
    ocr = 0,
    iouDropped,
    ocrAttached,
  } = stats ?? ({} as Partial<Fusion['stats']>);
  const named = elements.filter(({ label }) => label).length;
  const clickable = elements.filter(element => element.clickable !== false).length;
  return [
    `【已融合】共 ${elements.length} 个元素（${named} 个有名字，${clickable} 个真的可点），来源：UIA ${uia} / measure ${measure} / OCR ${ocr}`,
    iouDropped ? `（IoU 去重 ${iouDropped}）` : '',
    ocrAttached ? `（OCR 贴上名字 ${ocrAttached}）` : '',
    `。置信度 ${confidence}。`,
    degraded?.length ? `\n⚠️ **本次降级**：\n${degraded.map(note => `  - ${note}`).join('\n')}\n` : '',
    '点第 N 个用 workspace_click({element_id: N})，**不用算坐标也不用截图确认**。请**先看 clickable=true 的**；clickable=false 的是读到的文字，可能是列表里的一项（可以点），也可能只是说明。',
  ].join('');
}
