// The best picture of one display that Electron delivers. It may answer with less than was asked for, down to a strip
// of a few lines; then another size is tried.
import { type DesktopCapturerSource, type Display, type NativeImage, type Size, screen } from 'electron';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { physicalSizeOf, sourceOf, takeScreens } from './display-picture';
import { pictureOf } from './helper-picture';
import type { Rectangle } from './rectangle';

export type Grab = {
  /** The pictures of the latest answer, for diagnosis. */
  sources: { j: number; id: string; name: string; size: string }[];
} & ({ ok: true; picture: NativeImage; size: Size; physical: Size } | { ok: false; reason: string });

/** The share of a display's width that a picture must have. */
const ACCEPTED_SHARE = 0.8;

/** Of the display with this id, which lies there. */
export async function grabScreen(primary: Display, wantedId: string | null, place: Rectangle): Promise<Grab> {
  let sources: DesktopCapturerSource[] = [];
  const fail = (reason: string): Grab => ({ ok: false, reason, sources: describe(sources) });
  const done = (picture: NativeImage): Grab => ({
    ok: true,
    picture,
    size: picture.getSize(),
    physical: physicalSizeOf(primary),
    sources: describe(sources),
  });
  try {
    const leastWidth = leastWidthOf(primary, wantedId);
    let best: NativeImage | undefined;
    // One after the other: captures at the same time disturb each other.
    for (const size of sizesFor(primary)) {
      const answered = await takeScreens(size).catch(() => []);
      if (answered.length === 0) continue;
      sources = answered;
      const source = sourceOf(wantedId, answered);
      // Another display's picture would show the wrong windows.
      if (!source) {
        const picture = await pictureOf(place);
        return picture ? done(picture) : fail('display-not-captured');
      }
      const { thumbnail } = source;
      if (thumbnail && !thumbnail.isEmpty() && (!best || areaOf(thumbnail) > areaOf(best))) best = thumbnail;
      if (best && best.getSize().width >= leastWidth) return done(best);
    }
    if (!best) return fail('no-usable-source');
    return fail(`thumbnail-too-small(${dimensions(best.getSize())},need>=${leastWidth})`);
  } catch (error) {
    return fail(`exception:${messageOf(error).slice(0, 60)}`);
  }
}

/** A display may be narrower than the primary one, or stand upright. */
function leastWidthOf(primary: Display, wantedId: string | null): number {
  const wanted = attempt(() => screen.getAllDisplays().find(({ id }) => String(id) === wantedId));
  const width = Math.min(primary.size.width, wanted?.size.width ?? Number.POSITIVE_INFINITY);
  return Math.round(ACCEPTED_SHARE * width);
}

/** The last is the size that Electron chooses by itself. */
function sizesFor(primary: Display): (Size | undefined)[] {
  const { width, height } = physicalSizeOf(primary);
  return [
    { width, height },
    { width: width + 1, height: height + 2 },
    { width: 3840, height: 2160 },
    { width: 2560, height: 1440 },
    { width: primary.size.width, height: primary.size.height },
    undefined,
  ];
}

function areaOf(picture: NativeImage): number {
  const { width, height } = picture.getSize();
  return width * height;
}

const dimensions = ({ width, height }: Size) => `${width}x${height}`;

const describe = (sources: DesktopCapturerSource[]) =>
  sources.map((source, j) => ({
    j,
    id: source.display_id,
    name: source.name,
    size: source.thumbnail ? dimensions(source.thumbnail.getSize()) : 'null',
  }));
