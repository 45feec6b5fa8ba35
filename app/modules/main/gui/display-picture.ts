// Pictures of whole displays as Electron takes them, and the parts of them that are meant.
import {
  type DesktopCapturerSource,
  type Display,
  desktopCapturer,
  type NativeImage,
  type Rectangle,
  type Size,
  screen,
} from 'electron';
import type { Sharp } from 'sharp';
import { attempt } from '../../../common/attempt';
import { pictureOf, RED_AND_BLUE_SWAPPED } from './helper-picture';
import { overlapOf } from './rectangle';
import { mapForPhysPoint } from './screen-map';

export interface DisplayPicture {
  /** Missing when Electron delivers none of this display, and sometimes empty. */
  picture: NativeImage | undefined;
  /** What it shows, in physical pixels of the virtual desktop: the display, at least as far as it was asked for. */
  place: Rectangle;
}

export const takeScreens = (thumbnailSize?: Size) =>
  desktopCapturer.getSources({
    types: ['screen'],
    fetchWindowIcons: false,
    ...(thumbnailSize && { thumbnailSize }),
  });

/** The one that shows a display for sure: Electron may leave out the ids, and the order tells nothing. */
export function sourceOf(id: string | null, sources: DesktopCapturerSource[]) {
  const isAlone = sources.length === 1 && attempt(() => screen.getAllDisplays().length) === 1;
  return sources.find(({ display_id }) => display_id === id) ?? (isAlone ? sources[0] : undefined);
}

export const physicalSizeOf = ({ size, scaleFactor }: Display): Size => ({
  width: Math.round(size.width * (scaleFactor || 1)),
  height: Math.round(size.height * (scaleFactor || 1)),
});

export const centreOf = ({ x, y, width, height }: Rectangle) => ({ x: x + width / 2, y: y + height / 2 });

/** The display at a place, else the primary one. */
export function displayAt(point?: { x: number; y: number }) {
  const primary = screen.getPrimaryDisplay();
  const map = point && mapForPhysPoint(point.x, point.y);
  return map && map.d.id !== primary.id
    ? { id: String(map.d.id), place: { x: map.physX, y: map.physY, width: map.physW, height: map.physH } }
    : { id: String(primary.id), place: { x: 0, y: 0, ...physicalSizeOf(primary) } };
}

/** A picture of the display that holds the region's centre, else of the primary one. */
export async function takeDisplay(region?: Rectangle): Promise<DisplayPicture> {
  const { id, place } = displayAt(region && centreOf(region));
  const sources = await takeScreens({ width: place.width, height: place.height });
  const source = sourceOf(id, sources);
  if (source || sources.length === 0) return { picture: source?.thumbnail, place };
  const part = (region && overlapOf(region, place)) ?? place;
  return { picture: await pictureOf(part), place: part };
}

export const ratioOf = (length: number, whole: number) => (whole > 0 ? length / whole : 1);
export const between = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);

/**
 * The part that shows a region. It is moved inside where it reaches over the left or upper edge, and cut at the others.
 * The picture may be slightly larger or smaller than the display.
 */
export function cutOut(picture: NativeImage, place: Rectangle, region: Rectangle = place): NativeImage {
  const { width, height } = picture.getSize();
  const rx = ratioOf(width, place.width);
  const ry = ratioOf(height, place.height);
  const x = between(Math.round((region.x - place.x) * rx), 0, width - 1);
  const y = between(Math.round((region.y - place.y) * ry), 0, height - 1);
  const part = {
    x,
    y,
    width: between(Math.round(region.width * rx), 1, width - x),
    height: between(Math.round(region.height * ry), 1, height - y),
  };
  return part.width === width && part.height === height ? picture : picture.crop(part);
}

/** The region that a tool's parameters name; none when it has no size. */
export function regionOf(
  bounds?: { [Side in keyof Rectangle]?: number | null } | null,
): Rectangle | undefined {
  const { x, y, width, height } = bounds ?? {};
  return width && height && width > 0 && height > 0 ? { x: x ?? 0, y: y ?? 0, width, height } : undefined;
}

/** A picture of a region, as far as its display shows it, or of the whole primary display. */
export async function lookAt(wanted?: Rectangle): Promise<{ picture: NativeImage; region: Rectangle }> {
  const { picture, place } = await takeDisplay(wanted);
  if (!picture) throw new Error('未找到屏幕源');
  if (picture.isEmpty()) throw new Error('缩略图为空');
  const region = wanted ? overlapOf(wanted, place) : place;
  if (!region) throw new Error('这个区域不在任何屏幕上');
  return { picture: cutOut(picture, place, region), region };
}

/** As sharp takes it, without the alpha channel. Whatever is done with it leaves the main process free. */
async function open(picture: NativeImage): Promise<Sharp> {
  const { default: sharp } = await import('sharp');
  return sharp(picture.toBitmap(), { raw: { ...picture.getSize(), channels: 4 } })
    .removeAlpha()
    .recomb(RED_AND_BLUE_SWAPPED);
}

/** Three bytes a pixel. */
export const rgbOf = async (picture: NativeImage): Promise<Buffer> => (await open(picture)).raw().toBuffer();

export const pngOf = async (picture: NativeImage): Promise<Buffer> => (await encoded(picture)).png;

/** As a PNG that is not wider than this. One that can't be made smaller is better than none. */
export async function encoded(
  picture: NativeImage,
  widest = Number.POSITIVE_INFINITY,
): Promise<{ png: Buffer; size: Size }> {
  const whole = picture.getSize();
  const width = Math.min(widest, whole.width);
  const size = { width, height: Math.round((whole.height * width) / whole.width) };
  try {
    const image = await open(picture);
    return {
      png: await image
        .resize({ ...size, fit: 'fill' })
        .png()
        .toBuffer(),
      size,
    };
  } catch {
    return { png: picture.toPNG(), size: whole };
  }
}
