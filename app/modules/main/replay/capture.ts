// Pictures of parts of the screen: through the helpers, which take just that part, and of whole displays through
// Electron only where they fail. Electron's way strains the system when it is used again and again.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type DesktopCapturerSource, type Rectangle, screen } from 'electron';
import { attempt } from '../../../common/attempt';
import { getScriptsDir } from '../data/rpa-paths';
import { cutOut, physicalSizeOf, pngOf, sourceOf, takeScreens } from '../gui/display-picture';
import { outputOf, spawnCapture } from '../gui/native-host';
import * as host from '../gui/rpa_replay_host';
import { getMaps, mapForPhysPoint } from '../gui/screen-map';
import { _replayDebugLog } from './shared';

const HELPER_MS = 15_000;
const PNG = Buffer.from([0x89, 0x50, 0x4e, 0x47]);
/** So often the latest picture is kept, for people who look for the reason of a miss. */
const KEPT_EVERY_MS = 60_000;

let _dbgGdiLast = 0;

/** A part of the screen as PNG; nothing when no helper delivers it. */
export async function _gdiCaptureRegion(
  physX: number,
  physY: number,
  physW: number,
  physH: number,
): Promise<Buffer | null> {
  const [left, top, width, height] = [physX, physY, physW, physH].map(Math.round) as Sides;
  // Without a size the helper would take everything to the edge of the screen.
  if (!(width > 0 && height > 0)) return null;
  const region = { left, top, width, height };
  const resident = host.isRunning() ? await host.capture(left, top, width, height) : null;
  return _pngBufFromB64(resident, region) ?? (await _gdiCaptureRegionSpawn(region));
}

type Sides = [number, number, number, number];
type Region = Record<'left' | 'top' | 'width' | 'height', number>;

async function _gdiCaptureRegionSpawn(region: Region): Promise<Buffer | null> {
  const { code, output } = await outputOf(spawnCapture(region), HELPER_MS);
  const picture = output.trim();
  if (code === 0 && picture && picture !== 'FAIL') return _pngBufFromB64(picture, region);
  const { left, top, width, height } = region;
  _replayDebugLog(`[DBG-GDI] 截图失败 code=${code} 入参phys=${left},${top} ${width}x${height}`);
  return null;
}

function _pngBufFromB64(text: string | null, { left, top, width, height }: Region): Buffer | null {
  if (!text) return null;
  const png = Buffer.from(text, 'base64');
  if (png.length <= 8 || !png.subarray(0, PNG.length).equals(PNG)) {
    const head = [...png.subarray(0, 8)].map(byte => byte.toString(16).padStart(2, '0')).join(' ');
    _replayDebugLog(`[DBG-GDI] 脏buffer(非PNG头=${head})→回退 入参phys=${left},${top}`);
    return null;
  }
  const now = Date.now();
  if (now - _dbgGdiLast > KEPT_EVERY_MS) {
    _dbgGdiLast = now;
    attempt(() => writeFileSync(join(getScriptsDir(), '_dbg_gdi_region.png'), png));
    _replayDebugLog(
      `[DBG-GDI] 截图成功 入参phys(left,top)=${left},${top} 尺寸=${width}x${height} png字节=${png.length} 已存_dbg_gdi_region.png(60s节流)`,
    );
  }
  return png;
}

/** Fails when there is no display to take a picture of. */
export async function _captureRegion(
  physX: number,
  physY: number,
  physW: number,
  physH: number,
): Promise<Buffer> {
  const png = await _gdiCaptureRegion(physX, physY, physW, physH);
  if (png) return png;
  const { picture, place } = _physToImg(await _captureSources(), physX, physY);
  return pngOf(cutOut(picture, place, { x: physX, y: physY, width: physW, height: physH }));
}

/** Every display, none smaller than it is. */
export function _captureSources(): Promise<DesktopCapturerSource[]> {
  const sizes = screen.getAllDisplays().map(physicalSizeOf);
  const width = Math.max(...sizes.map(size => size.width));
  const height = Math.max(...sizes.map(size => size.height));
  return takeScreens({ width, height });
}

/** The picture of the display at a point, else of the primary one, and where that display lies. */
export function _physToImg(sources: DesktopCapturerSource[], px: number, py: number) {
  const maps = getMaps();
  const primary = attempt(() => screen.getPrimaryDisplay().id);
  const map = mapForPhysPoint(px, py) ?? maps.find(({ d }) => d.id === primary) ?? maps[0];
  const source = map && sourceOf(String(map.d.id), sources);
  if (!source) throw new Error('未找到屏幕源');
  if (source.thumbnail.isEmpty()) throw new Error('缩略图为空');
  const { physX: x, physY: y, physW: width, physH: height } = map;
  return { picture: source.thumbnail, place: { x, y, width, height } };
}

/** The primary display; nothing when it can't be asked for. */
export function _fullScreenPhysRegion(): Rectangle | null {
  const region = attempt(() => {
    const { bounds, scaleFactor } = screen.getPrimaryDisplay();
    const scale = scaleFactor || 1;
    return {
      x: bounds.x * scale,
      y: bounds.y * scale,
      width: bounds.width * scale,
      height: bounds.height * scale,
    };
  });
  return region && region.width > 0 && region.height > 0 ? region : null;
}
