// Converts between the pixels in which the program's own windows are placed and the physical ones of the whole
// desktop. Displays are asked for each time: layout and scaling may have changed.
import { type Display, screen } from 'electron';
import { attempt } from '../../../common/attempt';
import { logStep } from './debug-log';
import type { Rectangle } from './rectangle';

export interface ScreenMap {
  d: Display;
  dipX: number;
  dipY: number;
  dipW: number;
  dipH: number;
  physX: number;
  physY: number;
  physW: number;
  physH: number;
}

export interface PhysicalRect {
  x: number;
  y: number;
  w: number;
  h: number;
}

const scaleOf = ({ scaleFactor }: Display) => scaleFactor || 1;

/** At every scale that Windows offers, so many pixels of a window are a whole number of physical ones. */
const WHOLE = 4;
const nearMiddle = (length: number) => WHOLE * Math.round(length / 2 / WHOLE);

/**
 * Only a point near a display's centre is converted by Electron: it lies inside the display for sure, where a corner may
 * count as its neighbour's. Electron knows no half pixels.
 */
function mapOf(d: Display): ScreenMap {
  const { x, y } = d.bounds;
  const { width, height } = d.size;
  const physW = Math.max(1, Math.round(width * scaleOf(d)));
  const physH = Math.max(1, Math.round(height * scaleOf(d)));
  const [insideX, insideY] = [nearMiddle(width), nearMiddle(height)];
  const inside = screen.dipToScreenPoint({ x: x + insideX, y: y + insideY });
  return {
    d,
    dipX: x,
    dipY: y,
    dipW: width,
    dipH: height,
    physX: Math.round(inside.x - insideX * scaleOf(d)),
    physY: Math.round(inside.y - insideY * scaleOf(d)),
    physW,
    physH,
  };
}

export const getMaps = (): ScreenMap[] => attempt(() => screen.getAllDisplays().map(mapOf), []);

/** Where the displays lie, in physical pixels; none when they can't be asked. */
export const displayPlaces = (): Rectangle[] =>
  getMaps().map(({ physX: x, physY: y, physW: width, physH: height }) => ({ x, y, width, height }));

/** On the line between two displays the first one counts. */
const holds = (x: number, y: number, width: number, height: number, px: number, py: number) =>
  px >= x && px <= x + width && py >= y && py <= y + height;

const holdsPhysical = ({ physX, physY, physW, physH }: ScreenMap, px: number, py: number) =>
  holds(physX, physY, physW, physH, px, py);

/** The display at a physical point. */
export const mapForPhysPoint = (px: number, py: number): ScreenMap | null =>
  getMaps().find(map => holdsPhysical(map, px, py)) ?? null;

export function physToLogicalRect({ x, y, w, h }: PhysicalRect): Rectangle {
  const maps = getMaps();
  const map = maps.find(each => holdsPhysical(each, x + w / 2, y + h / 2)) ?? maps[0];
  if (!map) return { x, y, width: w, height: h };
  const [rx, ry] = [map.dipW / map.physW, map.dipH / map.physH];
  return {
    x: map.dipX + (x - map.physX) * rx,
    y: map.dipY + (y - map.physY) * ry,
    width: Math.max(1, w * rx),
    height: Math.max(1, h * ry),
  };
}

export function logicalToPhysRect(lx: number, ly: number, lw: number, lh: number): PhysicalRect | null {
  const maps = getMaps();
  const isHit = ({ dipX, dipY, dipW, dipH }: ScreenMap) =>
    holds(dipX, dipY, dipW, dipH, lx + lw / 2, ly + lh / 2);
  const map = maps.find(isHit) ?? maps[0];
  if (!map) return null;
  const [rx, ry] = [map.physW / map.dipW, map.physH / map.dipH];
  const rect = {
    x: Math.round(map.physX + (lx - map.dipX) * rx),
    y: Math.round(map.physY + (ly - map.dipY) * ry),
    w: Math.max(1, Math.round(lw * rx)),
    h: Math.max(1, Math.round(lh * ry)),
  };
  const entry = [
    `[SCREENMAP] DIP→PHYS 入参(lx,ly,lw,lh)=${lx},${ly},${lw},${lh}`,
    `全部屏=${maps.map(describe).join('')}`,
    `命中屏sf=${scaleOf(map.d)} rx=${rx.toFixed(3)} ry=${ry.toFixed(3)}`,
    `出参物理=${rect.x},${rect.y} ${rect.w}x${rect.h}`,
  ];
  logStep(entry.join(' | '));
  return rect;
}

const describe = ({ d, dipX, dipY, dipW, dipH, physX, physY, physW, physH }: ScreenMap) =>
  `[dipX=${dipX},dipY=${dipY},dip=${dipW}x${dipH},physX=${physX},physY=${physY},phys=${physW}x${physH},sf=${scaleOf(d)}]`;
