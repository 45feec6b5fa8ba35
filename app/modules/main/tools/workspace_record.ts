// The tool that takes down a place on the desktop: the window in front, the place in it, and a small picture by which
// the place is found again. The pointer stays where it is.
import { join } from 'node:path';
import { screen } from 'electron';
import { messageOf } from '../../../common/error-text';
import { getScriptsDir } from '../data/rpa-paths';
import { logStep } from '../gui/debug-log';
import { cutOut, pngOf, takeDisplay } from '../gui/display-picture';
import { captureSpawn } from '../gui/helper-picture';
import { inputLibrary } from '../gui/input-library';
import { measureForeground } from '../gui/measure-window';
import type { Rectangle } from '../gui/rectangle';
import { getMaps, mapForPhysPoint } from '../gui/screen-map';
import type { Point } from '../gui/system-calls';
import { defineTool } from './tool-sdk';

/** Of the picture, and of what it shows as Electron measures the screen. */
const ANCHOR_W = 60;
const ANCHOR_H = 30;
/** How much is looked at around the place, in pictures. */
const CROP_MULT = 4;
const DARK_LEVEL = 20;
const DARK_SHARE = 0.95;

/** Callers that know the place name it. */
interface CaptureRequest {
  label?: string;
  mouse?: Point;
  anchorW?: number;
  anchorH?: number;
}

interface Anchor {
  anchorBase64: string | null;
  /** The place inside the picture. */
  anchorOffX: number | null;
  anchorOffY: number | null;
  /** What the picture covers of the screen. */
  anchorPhysW: number | null;
  anchorPhysH: number | null;
}

const NO_ANCHOR: Anchor = {
  anchorBase64: null,
  anchorOffX: null,
  anchorOffY: null,
  anchorPhysW: null,
  anchorPhysH: null,
};

const _debugLog = (text: string) => logStep(` [ANCHOR] ${text}`);

export default defineTool({
  name: 'workspace_record',
  description: 'Record the cursor position with a pixel anchor for later replay.',
  risk: 'danger',
  timeoutMs: 600_000,
  concurrencySafe: false,
  parameters: {
    type: 'object',
    properties: {
      label: { type: 'string', description: 'Step label, e.g. "Click WeChat input box"' },
      outputDir: {
        type: 'string',
        description:
          'Optional output directory path. Record scripts will be saved to {outputDir}/scripts/ instead of server/scripts/.',
      },
    },
    required: ['label'],
  },
  async run(params) {
    const { label, mouse, anchorW, anchorH } = params as CaptureRequest;
    const [anchorWidth, anchorHeight] = [anchorW || ANCHOR_W, anchorH || ANCHOR_H];
    const point = mouse && Number.isFinite(mouse.x) ? mouse : inputLibrary().getMousePos();
    const { x, y } = point;
    const { title, hwnd, rect } = await measureForeground();
    const { left, top, right, bottom, width, height } = rect;
    const { anchorBase64, ...place } = await cutAnchor(point, anchorWidth, anchorHeight);
    const where = `窗口「${title}」，坐标 (${x},${y})`;
    return {
      windowTitle: title,
      windowHwnd: hwnd,
      windowRect: { left, top, right, bottom, width, height },
      absX: x,
      absY: y,
      relX: x - left,
      relY: y - top,
      label,
      anchorBase64,
      anchorWidth,
      anchorHeight,
      ...place,
      hint: anchorBase64
        ? `【已记录一步】${where}，锚图已存。${wayToSave()}`
        : `【已记录坐标但锚图没取到】${where}。**没有锚图会导致回放时坐标无法自动校正**（窗口位置变了就点错）。建议重新录这一步（确认窗口可见且未被遮挡）。`,
    };
  },
});

/** No tool saves scripts. */
const wayToSave = () =>
  `它还没有存成脚本：用 write 写 ${join(getScriptsDir(), '名字.json')}，内容是 {"name":"名字","steps":[…]}，每一步照抄这里的 windowTitle、windowHwnd、windowRect、relX、relY、absX、absY、label，再加上 "action":"click"。之后用 workspace_replay 回放，点击会跟着窗口走。`;

/** A place without its picture is still worth something, so nothing here fails. */
async function cutAnchor(point: Point, width: number, height: number): Promise<Anchor> {
  try {
    const map = mapForPhysPoint(point.x, point.y) ?? primaryMap();
    const scale = map.d.scaleFactor || 1;
    const region = regionAround(point, map, width * scale, height * scale);
    _debugLog(`取图区=${JSON.stringify(region)} sf=${scale}`);
    const picture = await takePicture(region);
    const { default: sharp } = await import('sharp');
    const { width: seenW, height: seenH } = await sharp(picture).metadata();

    // In pixels of the picture, of which Electron may deliver another number than the screen has.
    const [ratioX, ratioY] = [seenW / region.width, seenH / region.height];
    const across = cutAlong((point.x - region.x) * ratioX, width * ratioX * scale, seenW);
    const down = cutAlong((point.y - region.y) * ratioY, height * ratioY * scale, seenH);
    const part = { left: across.start, top: down.start, width: across.length, height: down.length };
    // In its own size: made smaller, it would never be found again.
    const anchor = await sharp(picture).extract(part).png().toBuffer();
    const isDark = await _isMostlyBlackOrTransparent(anchor);
    _debugLog(`裁剪=${JSON.stringify(part)} ${isDark ? '锚图几乎全黑或透明' : '成功'}`);
    return {
      anchorBase64: anchor.toString('base64'),
      anchorOffX: Math.round(across.share * width),
      anchorOffY: Math.round(down.share * height),
      anchorPhysW: Math.round(across.length / ratioX),
      anchorPhysH: Math.round(down.length / ratioY),
    };
  } catch (error) {
    _debugLog(`锚图没取到: ${messageOf(error)} 点=${point.x},${point.y}`);
    return NO_ANCHOR;
  }
}

function primaryMap() {
  const { id } = screen.getPrimaryDisplay();
  const map = getMaps().find(({ d }) => d.id === id);
  if (!map) throw new Error('找不到屏幕');
  return map;
}

/** Around the place, and moved inside the display where that ends. */
function regionAround(
  { x, y }: Point,
  { physX, physY, physW, physH }: ReturnType<typeof primaryMap>,
  anchorWidth: number,
  anchorHeight: number,
): Rectangle {
  const [width, height] = [Math.round(anchorWidth * CROP_MULT), Math.round(anchorHeight * CROP_MULT)];
  return {
    x: Math.round(Math.max(physX, Math.min(x - width / 2, physX + physW - width))),
    y: Math.round(Math.max(physY, Math.min(y - height / 2, physY + physH - height))),
    width,
    height,
  };
}

async function takePicture(region: Rectangle): Promise<Buffer> {
  const taken = await captureSpawn(region.x, region.y, region.width, region.height);
  if (taken) return Buffer.from(taken, 'base64');
  _debugLog('截图助手没给图，改用屏幕截图');
  const { picture, place } = await takeDisplay(region);
  if (!picture || picture.isEmpty()) throw new Error('截不到屏幕');
  return pngOf(cutOut(picture, place, region));
}

/** A part of this length around the place, as far as the picture reaches, and where in it the place lies. */
function cutAlong(place: number, wanted: number, whole: number) {
  const length = Math.min(whole, Math.max(1, Math.round(wanted)));
  const start = Math.max(0, Math.min(Math.round(place - length / 2), whole - length));
  return { start, length, share: (place - start) / length };
}

/** Such pictures find nothing again. */
async function _isMostlyBlackOrTransparent(png: Buffer): Promise<boolean> {
  const { default: sharp } = await import('sharp');
  const pixels = await sharp(png).ensureAlpha().raw().toBuffer();
  let dark = 0;
  for (let at = 0; at < pixels.length; at += 4) {
    const [red = 0, green = 0, blue = 0, alpha = 0] = pixels.subarray(at, at + 4);
    if (alpha < DARK_LEVEL || Math.max(red, green, blue) < DARK_LEVEL) dark++;
  }
  return dark > (DARK_SHARE * pixels.length) / 4;
}
