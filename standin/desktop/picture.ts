// What the simulated desktop looks like: its monitors with their windows, drawn as plainly as tests need them.
import sharp from 'sharp';
import type { Control, Desktop, DesktopWindow, Rect } from './state';

const TITLE_BAR = 32;
const WALLPAPER = '#2b579a';

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '"': '&quot;' };
const escaped = (text: string) =>
  text.replace(/[&<"]/g, character => ENTITIES[character]!).replace(/[\0-\x08\x0b-\x1f]/g, ' ');

const box = ({ x, y, width, height }: Rect, color: string, border = color) =>
  `<rect x="${x}" y="${y}" width="${width}" height="${height}" fill="${escaped(color)}" stroke="${border}"/>`;

const label = (text: string, x: number, y: number) =>
  `<text x="${x}" y="${y}" font-family="Noto Sans CJK SC, sans-serif" font-size="14">${escaped(text)}</text>`;

const drawControl = ({ rect, name = '', value, children = [] }: Control): string =>
  box(rect, 'white', 'gray') +
  label(value ?? name, rect.x + 6, rect.y + 18) +
  children.map(drawControl).join('');

const drawWindow = ({ rect, title, color = 'white', controls = [] }: DesktopWindow) =>
  box(rect, color, 'black') +
  box({ ...rect, height: Math.min(TITLE_BAR, rect.height) }, 'lightgray') +
  label(title, rect.x + 10, rect.y + 21) +
  controls.map(drawControl).join('');

/** A part of the screen, to be encoded or read as pixels. Where no monitor is, it is black. */
export function drawDesktop({ monitors, windows }: Desktop, { x, y, width, height }: Rect) {
  const seen = windows.filter(window => !window.isHidden && window.state !== 'minimized');
  const shapes = [
    ...monitors.map(({ bounds }) => box(bounds, WALLPAPER)),
    ...seen.toReversed().map(drawWindow),
  ];
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="${x} ${y} ${width} ${height}" shape-rendering="crispEdges">${shapes.join('')}</svg>`;
  return sharp(Buffer.from(svg)).flatten({ background: 'black' });
}
