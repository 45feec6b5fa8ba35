// From a frame in the picker's window to a place and a picture in physical pixels.
import { BrowserWindow } from 'electron';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import * as host from '../../../app/modules/main/gui/rpa_replay_host';
import { logicalToPhysRect } from '../../../app/modules/main/gui/screen-map';
import type { FrameResult } from '../../../app/modules/main/recorder/records';
import * as freeze from '../../../app/modules/main/recorder/rpa-region-freeze';
import * as picker from '../../../app/modules/main/recorder/rpa-region-picker';
import { ordinaryDesktop, setDesktop } from '../../../standin/desktop/state';
import { waitForScripts } from '../../patient-scripts';
import { putPrograms } from '../../programs';

const done = vi.fn((_frame: FrameResult) => {});
const log: string[] = [];
const screen = { id: 1, name: 'A', bounds: { x: 0, y: 0, width: 2880, height: 1620 }, scaleFactor: 1.5 };
const [editor] = ordinaryDesktop().windows;

waitForScripts();
beforeEach(() => {
  done.mockClear();
  log.length = 0;
  picker.init({ logicalToPhysRect, onDone: done, debugLog: line => void log.push(line) });
  setDesktop({ monitors: [screen], windows: [{ ...editor!, title: '甲, 乙', color: 'red' }] });
});
afterEach(() => {
  picker.cancel();
  host.dispose();
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

const opened = () => vi.waitFor(() => expect(BrowserWindow.getAllWindows()).toHaveLength(1));

it.each([
  ['of the photo', true],
  ['of the screen itself, where no photo could be taken', false],
])('cuts a frame out %s', async (_what, hasPhoto) => {
  if (!hasPhoto) vi.spyOn(freeze, 'freezeScreen').mockResolvedValue(null);
  picker.begin();
  expect(picker.begin()).toEqual({ success: false, error: '已在框选' });
  await opened();
  const first = picker.handlePicked({ x: 300, y: 200, w: 40, h: 20 });
  expect(picker.isPicking()).toBe(false);
  // A frame that comes twice, as after a second key press, is no other one.
  await picker.handlePicked({ x: 300, y: 200, w: 40, h: 20 });
  await first;
  expect(done).toHaveBeenCalledExactlyOnceWith({
    physRect: { x: 450, y: 300, w: 60, h: 30 },
    centerX: 480,
    centerY: 315,
    anchorBase64: expect.any(String),
    anchorW: 60,
    anchorH: 30,
    windowTitle: '甲, 乙',
    windowHwnd: '65538',
    windowRect: expect.objectContaining({ left: 200, top: 150, width: 800 }),
  });
  const picture = sharp(Buffer.from(done.mock.calls[0]![0].anchorBase64, 'base64'));
  expect(await picture.metadata()).toMatchObject({ width: 60, height: 30 });
});

it('drops a frame when its questions are given up while it is cut out', async () => {
  picker.begin();
  await opened();
  const cut = picker.handlePicked({ x: 300, y: 200, w: 40, h: 20 });
  picker.cancel();
  await cut;
  expect(done).not.toHaveBeenCalled();
});

it.each([
  ['ends at the edge of the photo', { x: 1900, y: 1070, w: 100, h: 100 }, { x: 2850, y: 1605, w: 30, h: 15 }],
  ['is too small', { x: 5, y: 5, w: 4, h: 50 }, undefined],
])('a frame %s', async (_how, frame, physRect) => {
  picker.begin();
  await opened();
  await picker.handlePicked(frame);
  expect(done.mock.calls.map(([result]) => result.physRect)).toEqual(physRect ? [physRect] : []);
});

it('opens nothing for a pick that was given up meanwhile', async () => {
  const windows = BrowserWindow.getAllWindows().length;
  vi.spyOn(freeze, 'freezeScreen').mockResolvedValue(null);
  picker.begin();
  picker.cancel();
  picker.begin({ delaySec: 2 });
  expect(BrowserWindow.getAllWindows()).toHaveLength(windows + 1);
  await new Promise(resolve => setImmediate(resolve));
  expect(picker.isPicking()).toBe(true);
  expect(BrowserWindow.getAllWindows()).toHaveLength(windows + 1);
  picker.cancel();
  expect(BrowserWindow.getAllWindows()).toHaveLength(windows);
});

it('takes no warning of the helper for a picture', async () => {
  vi.stubEnv('VQR_NATIVE_DEBUG', '1');
  for (const said of ['echo FAIL', 'echo WARNING; exit 0', 'echo iVBORw0KGgo=', 'exit 1']) {
    putPrograms({ powershell: said });
    expect(await freeze.capture(0, 0, 10, 10)).toBeNull();
  }
  expect(await freeze.cropFrozen('UE5H', { x: 0, y: 0, width: 1, height: 1 })).toBeNull();
});
