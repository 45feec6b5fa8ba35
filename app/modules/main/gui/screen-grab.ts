// The best picture of one display that Electron delivers. It may answer with less than was asked for, down to a strip
// of a few lines; then another size is tried.
import { type DesktopCapturerSource, type Display, type NativeImage, type Size, screen } from 'electron';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { physicalSizeOf, takeScreens } from './display-picture';

export type Grab = {
  /** The pictures of the latest answer, for diagnosis. */
  sources: { j: number; id: string; name: string; size: string }[];
} & ({ ok: true; picture: NativeImage; size: Size; physical: Size } | { ok: false; reason: string });

/** The share of a display's width that a picture must have. */
const ACCEPTED_SHARE = 0.8;

/** Without a display id the largest picture counts. */
export async function grabScreen(wantedId: string | null): Promise<Grab> {
  let sources: DesktopCapturerSource[] = [];
  const fail = (reason: string): Grab => ({ ok: false, reason, sources: describe(sources) });
  const primary = attempt(() => screen.getPrimaryDisplay());
  if (!primary) return fail('screen-not-ready');
  try {
    const leastWidth = leastWidthOf(primary, wantedId);
    const isWanted = ({ display_id }: DesktopCapturerSource) => display_id === wantedId;
    const isEnough = ({ thumbnail }: DesktopCapturerSource) => thumbnail.getSize().width >= leastWidth;
    let best: DesktopCapturerSource | undefined;
    let hasIds = false;
    // One after the other: captures at the same time disturb each other.
    for (const size of sizesFor(primary)) {
      const answered = await takeScreens(size).catch(() => []);
      if (answered.length === 0) continue;
      sources = answered;
      hasIds ||= answered.some(({ display_id }) => display_id);
      best = bestOf([...(best ? [best] : []), ...answered.filter(hasPicture)], isWanted);
      if (best && (wantedId === null || isWanted(best)) && isEnough(best)) break;
    }
    if (!best) return fail('no-usable-source');
    // Where Electron names the displays, another one's picture would show the wrong windows.
    if (wantedId !== null && hasIds && !isWanted(best)) return fail('display-not-captured');
    const size = best.thumbnail.getSize();
    if (!isEnough(best)) return fail(`thumbnail-too-small(${dimensions(size)},need>=${leastWidth})`);
    const physical = physicalSizeOf(primary);
    return { ok: true, picture: best.thumbnail, size, physical, sources: describe(sources) };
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

const hasPicture = ({ thumbnail }: DesktopCapturerSource) => Boolean(thumbnail) && !thumbnail.isEmpty();

function areaOf({ thumbnail }: DesktopCapturerSource): number {
  const { width, height } = thumbnail.getSize();
  return width * height;
}

/** The wanted display's largest picture, else the largest of all; the first of equal ones. */
function bestOf(sources: DesktopCapturerSource[], isWanted: (source: DesktopCapturerSource) => boolean) {
  const candidates = sources.some(isWanted) ? sources.filter(isWanted) : sources;
  const largest = Math.max(...candidates.map(areaOf));
  return candidates.find(source => areaOf(source) === largest);
}

const dimensions = ({ width, height }: Size) => `${width}x${height}`;

const describe = (sources: DesktopCapturerSource[]) =>
  sources.map((source, j) => ({
    j,
    id: source.display_id,
    name: source.name,
    size: source.thumbnail ? dimensions(source.thumbnail.getSize()) : 'null',
  }));
