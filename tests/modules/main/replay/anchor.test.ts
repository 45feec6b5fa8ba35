// Linux only: there the desktop is simulated.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { screen } from 'electron';
import sharp from 'sharp';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { getScriptsDir } from '../../../../app/modules/main/data/rpa-paths';
import * as host from '../../../../app/modules/main/gui/rpa_replay_host';
import {
  _anchorTooFlat,
  _getLastAnchorDiag,
  _settleAnchorStable,
  anchorMatch,
  trayAnchorMatch,
} from '../../../../app/modules/main/replay/anchor';
import * as capture from '../../../../app/modules/main/replay/capture';
import { drawDesktop } from '../../../../standin/desktop/picture';
import { type Rect, readDesktop, setDesktop } from '../../../../standin/desktop/state';
import { putPrograms } from '../../../programs';
import { begin, button, SEND, show, WINDOW } from './scene';

const draw = (place: Rect) => drawDesktop(readDesktop(), place);
const pictureOf = async (place: Rect, scale = 1) =>
  (
    await draw(place)
      .resize(place.width * scale)
      .png()
      .toBuffer()
  ).toString('base64');
const edges = { left: WINDOW.x, top: WINDOW.y, right: WINDOW.x + 800, bottom: WINDOW.y + 600 };
const nearSend = { x: 500, y: 380, width: 300, height: 200 };
const found = { x: SEND.x - WINDOW.x, y: SEND.y - WINDOW.y };

beforeEach(() => {
  begin();
});
afterEach(() => void vi.unstubAllEnvs());

describe('an anchor', () => {
  /** What happens to the screen before each look at it. */
  let change: () => void;
  beforeEach(() => {
    change = () => {};
    vi.spyOn(capture, '_gdiCaptureRegion').mockImplementation((x, y, width, height) => {
      change();
      return draw({ x, y, width, height }).png().toBuffer();
    });
  });

  it('is found at the size that it had on the screen, in a region that fits the window', async () => {
    const double = await pictureOf(SEND, 2);
    const scale = { physW: SEND.width, physH: SEND.height };
    const outside = { ...nearSend, x: 700, y: 500 };
    expect(await anchorMatch(edges, double, outside, scale)).toMatchObject(found);
    expect(await trayAnchorMatch(await pictureOf(SEND), WINDOW, null)).toMatchObject({
      x: SEND.x,
      y: SEND.y,
    });
    expect(_getLastAnchorDiag()).toMatchObject({ reason: 'ok', score: 1, aW: 76, sW: 800 });
  });

  it('of two that look alike is the one near its old place', async () => {
    const png = await pictureOf(SEND);
    show(button('发送', SEND), button('发送', { ...SEND, x: 820 }));
    expect(await anchorMatch(edges, png, nearSend, null)).toMatchObject({ x: 520 });
    expect(await anchorMatch(edges, png, nearSend, null, { x: 590, y: 430 })).toMatchObject(found);
  });

  it.each<[string, string, Rect, object | null, object]>([
    ['is plain', 'plain', nearSend, null, { reason: 'too_flat' }],
    ['is larger than the region', 'send', { ...nearSend, width: 50 }, null, { aW: 76, sW: 50 }],
    // Scaling it would take the whole memory.
    ['claims to be huge', 'send', nearSend, { physW: 1e9, physH: 1e9 }, { aW: 1e9, sW: 300 }],
    ['is no picture', 'none', nearSend, null, { reason: 'exception', msg: expect.any(String) }],
  ])('that %s is searched nowhere', async (_name, picture, region, scale, diag) => {
    const free = { ...SEND, y: 300 };
    const pictures: Record<string, string> = { plain: await pictureOf(free), send: await pictureOf(SEND) };
    const match = await anchorMatch(edges, pictures[picture] ?? 'AAAA', region, scale as never);
    expect([match, _getLastAnchorDiag()]).toMatchObject([null, diag]);
  });

  it('counts once it has come to rest', async () => {
    const png = await pictureOf(SEND);
    const settle = () => _settleAnchorStable(edges, png, nearSend, null, 0.8, { ...found, score: 1 });
    let looks = 0;
    const slide = (most: number) => () => {
      looks++;
      show(button('发送', { ...SEND, y: SEND.y - 5 * Math.min(looks, most) }));
    };
    change = slide(2);
    expect(await settle()).toMatchObject({ x: found.x, y: found.y - 10 });
    expect(looks).toBe(3);
    looks = 0;
    change = slide(9);
    expect(await settle()).toBeNull();
    change = () => show();
    expect(await settle()).toBeNull();
  });
});

it('a picture without deviation is flat, and what is no picture is not', async () => {
  const grey = sharp({ create: { width: 9, height: 9, channels: 4, background: 'grey' } });
  expect(await _anchorTooFlat(await grey.png().toBuffer())).toBe(true);
  expect(await _anchorTooFlat(Buffer.from('x'))).toBe(false);
});

describe('a part of the screen', () => {
  const logFile = join(getScriptsDir(), 'rpa_debug.log');
  const sizeOf = async (png: Buffer) => {
    const { width, height } = await sharp(png).metadata();
    return [width, height];
  };

  it('comes from the running helper, else from one of its own, else from Electron', async () => {
    const dirty = Buffer.from('no picture').toString('base64');
    vi.spyOn(host, 'isRunning').mockReturnValue(true);
    const resident = vi.spyOn(host, 'capture').mockResolvedValue(dirty);
    expect(await sizeOf(await capture._captureRegion(10.4, 20, 30, 40))).toEqual([30, 40]);
    expect(resident).toHaveBeenCalledWith(10, 20, 30, 40);

    vi.stubEnv('VQR_NATIVE_DEBUG', '1');
    putPrograms({ powershell: 'echo FAIL' });
    const monitor = (id: number, bounds: Rect) => ({ id, name: `${id}`, bounds, scaleFactor: 1 });
    setDesktop({
      monitors: [
        monitor(1, { x: 0, y: 0, width: 1600, height: 1200 }),
        monitor(2, { x: 1600, y: 0, width: 800, height: 600 }),
      ],
    });
    expect(await capture._gdiCaptureRegion(1700, 100, 200, 100)).toBeNull();
    // The picture of the smaller display comes twice as large.
    expect(await sizeOf(await capture._captureRegion(1700, 100, 200, 100))).toEqual([400, 200]);
    const log = readFileSync(logFile, 'utf8');
    expect(log).toContain('脏buffer(非PNG头=6e 6f 20 70 69 63 74 75)→回退 入参phys=10,20');
    expect(log).toContain('截图失败 code=0 入参phys=1700,100 200x100');
  });

  it('may be the primary display, in its own pixels', () => {
    const display = { bounds: { x: 0, y: 0, width: 1920, height: 1097 }, scaleFactor: 1.75 };
    vi.spyOn(screen, 'getPrimaryDisplay').mockReturnValue(display as never);
    expect(capture._fullScreenPhysRegion()).toEqual({ x: 0, y: 0, width: 3360, height: 1919.75 });
  });
});
