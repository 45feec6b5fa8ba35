import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { app, screen } from 'electron';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { setScriptsDir } from '../../../../app/modules/main/data/rpa-paths';
import {
  getMaps,
  logicalToPhysRect,
  mapForPhysPoint,
  physToLogicalRect,
} from '../../../../app/modules/main/gui/screen-map';
import { setDesktop } from '../../../../standin/desktop/state';

describe('displays of different scale', () => {
  beforeEach(() =>
    setDesktop({
      monitors: [
        { id: 1, name: 'A', bounds: { x: 0, y: 0, width: 1920, height: 1080 }, scaleFactor: 1.25 },
        { id: 2, name: 'B', bounds: { x: 1920, y: 0, width: 3840, height: 2160 }, scaleFactor: 2 },
        { id: 3, name: 'C', bounds: { x: 0, y: -801, width: 1281, height: 801 }, scaleFactor: 1 },
        { id: 4, name: 'D', bounds: { x: 1281, y: -1440, width: 2560, height: 1440 }, scaleFactor: 1.5 },
      ],
    }),
  );

  it('lie where Windows has them', () => {
    expect(getMaps().map(({ d, physX, physY }) => [d.id, physX, physY])).toEqual([
      [1, 0, 0],
      [2, 1920, 0],
      [3, 0, -801],
      [4, 1281, -1440],
    ]);
  });

  it('convert rectangles both ways by the display of their centre', () => {
    const folder = app.getPath('userData');
    setScriptsDir(folder);
    expect(logicalToPhysRect(1536, 0, 100, 50)).toEqual({ x: 1920, y: 0, w: 200, h: 100 });
    expect(physToLogicalRect({ x: 1920, y: 0, w: 200, h: 100 })).toEqual({
      x: 1536,
      y: 0,
      width: 100,
      height: 50,
    });
    // On no display: the first one's scale counts. Nothing gets smaller than a pixel.
    expect(logicalToPhysRect(-1000, 4000, 0, 0)).toEqual({ x: -1250, y: 5000, w: 1, h: 1 });
    const log = readFileSync(join(folder, 'rpa_debug.log'), 'utf8').split('\n');
    expect(log[0]).toMatch(
      /^\[\d{4}-\d\d-\d\dT[\d:.]+Z\]\[SCREENMAP\] DIP→PHYS 入参\(lx,ly,lw,lh\)=1536,0,100,50 \| 全部屏=\[dipX=0,dipY=0,dip=1536x864,physX=0,physY=0,phys=1920x1080,sf=1\.25\]\[dipX=1536,.*\] \| 命中屏sf=2 rx=2\.000 ry=2\.000 \| 出参物理=1920,0 200x100$/,
    );
    expect(log).toHaveLength(3);
  });

  it('share the line between them, which belongs to the first', () => {
    expect(mapForPhysPoint(1920, 5)?.d.id).toBe(1);
    expect(mapForPhysPoint(1921, 5)?.d.id).toBe(2);
    expect(mapForPhysPoint(-1, 5)).toBeNull();
  });
});

it('answers without displays as far as it can', () => {
  const displays = vi.spyOn(screen, 'getAllDisplays').mockImplementation(() => {
    throw new Error('not ready');
  });
  expect([getMaps(), logicalToPhysRect(1, 2, 3, 4), mapForPhysPoint(1, 2)]).toEqual([[], null, null]);
  expect(physToLogicalRect({ x: 1, y: 2, w: 3, h: 4 })).toEqual({ x: 1, y: 2, width: 3, height: 4 });
  displays.mockRestore();
});
