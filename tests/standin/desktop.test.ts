import { desktopCapturer, screen } from 'electron';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { setDesktop } from '../../standin/desktop/state';

const monitors = [
  { id: 7, name: 'A', bounds: { x: 0, y: 0, width: 800, height: 600 }, scaleFactor: 1 },
  { id: 9, name: 'B', bounds: { x: -400, y: 100, width: 400, height: 200 }, scaleFactor: 2 },
];

it('shows each screen of the desktop with the windows on it', async () => {
  const rect = { x: -200, y: 100, width: 300, height: 100 };
  const red = { hwnd: 1, title: '', className: '', pid: 1, process: '', rect, color: 'red' };
  setDesktop({ monitors, windows: [red] });
  expect(screen.getAllDisplays().map(({ id, bounds }) => [id, bounds])).toEqual([
    [7, { x: 0, y: 0, width: 800, height: 600 }],
    [9, { x: -200, y: 100, width: 200, height: 100 }],
  ]);

  const sources = await desktopCapturer.getSources({
    types: ['screen'],
    thumbnailSize: { width: 400, height: 400 },
  });
  expect(sources.map(({ display_id, thumbnail }) => [display_id, thumbnail.getSize()])).toEqual([
    ['7', { width: 400, height: 300 }],
    ['9', { width: 400, height: 200 }],
  ]);
  const corner = sources[1]!.thumbnail.crop({ x: 198, y: 50, width: 4, height: 2 });
  const { data, info } = await sharp(corner.toPNG()).raw().toBuffer({ resolveWithObject: true });
  expect(info).toMatchObject({ width: 4, height: 2, channels: 4 });
  const [outside, inside] = [data.subarray(0, 4), data.subarray(12, 16)];
  expect([...inside]).toEqual([255, 0, 0, 255]);
  expect([...outside]).not.toEqual([...inside]);
  expect([...corner.toBitmap().subarray(12, 16)]).toEqual([0, 0, 255, 255]);
});
