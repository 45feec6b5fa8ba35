// Draws what tests look for on the screen.
import sharp from 'sharp';
import type { Picture } from '../../../../app/modules/main/gui/pixels';

/** Shapes in SVG, larger or smaller as on a screen of that scale. */
export async function draw(width: number, height: number, shapes: string, scale = 1): Promise<Picture> {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width * scale}" height="${height * scale}" viewBox="0 0 ${width} ${height}" font-family="Noto Sans CJK SC" font-size="13">${shapes}</svg>`;
  const { data, info } = await sharp(Buffer.from(svg))
    .removeAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  return { raw: data, width: info.width, height: info.height };
}

export function cut({ raw, width }: Picture, x: number, y: number, w: number, h: number): Picture {
  const rows = Array.from({ length: h }, (_, row) =>
    raw.subarray(3 * ((y + row) * width + x), 3 * ((y + row) * width + x + w)),
  );
  return { raw: Buffer.concat(rows), width: w, height: h };
}

export const THEMES = {
  light: { page: '#fff', bar: '#f0f0f0', line: '#ccc', text: '#111', accent: '#0067c0' },
  dark: { page: '#1e1e1e', bar: '#2d2d2d', line: '#444', text: '#eee', accent: '#4cc2ff' },
};
export type Theme = keyof typeof THEMES;

export const rect = (x: number, y: number, width: number, height: number, fill: string, more = '') =>
  `<rect x="${x}" y="${y}" width="${width}" height="${height}" fill="${fill}" ${more}/>`;

export const text = (x: number, y: number, words: string, fill: string) =>
  `<text x="${x}" y="${y}" fill="${fill}">${words}</text>`;
