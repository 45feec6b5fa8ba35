// Finds an anchor by what stands out from its background.
import { sampleOf } from './anchor-pattern';
import type { AnchorPlaces, AnchorTask } from './anchor-places';
import { type BoxSums, boxSums, countIn } from './box-sums';
import { markColors, rangeOf, stencilOf, whereMarked } from './color-marks';
import {
  type Color,
  type Comparison,
  colorAt,
  comparisonOf,
  countMisses,
  distance,
  type Picture,
} from './pixels';

/** After so many close looks it pays to know how much of the main colour any place has. */
const MANY_LOOKS = 2000;

/**
 * A white icon on blue matches nearly all of a blank white page, and a white button with a grey border nearly all of the
 * blank corner of a window. So where the background on any side has the foreground's main colour, too, a place counts
 * only if most details match: pixels that nothing of the main colour could be taken for.
 */
export function searchPattern(task: AnchorTask): AnchorPlaces {
  const { anchor, search, tolerance, neededProbes } = task;
  const { scored, probes, background } = task.pattern;
  const mainColor = medianColor(anchor.raw, scored);
  const fromMain = (pixel: number) => distance(anchor.raw, pixel, mainColor);
  const details = sampleOf(scored.filter(pixel => fromMain(pixel) >= 2 * tolerance));
  const sides = sidesOf(
    anchor,
    background.filter(pixel => fromMain(pixel) >= tolerance),
  ).map(sampleOf);

  const kinds = kindsOf(
    anchor.raw,
    [...probes, ...details].filter(pixel => fromMain(pixel) > 0),
  );
  const kindOf = (pixel: number) => kinds.get(pixel) ?? 0;
  const colorsOf = (kind: number) =>
    [...kinds.keys()].filter(pixel => kindOf(pixel) === kind).map(pixel => colorAt(anchor.raw, pixel));
  const marks = markColors(
    search,
    [[mainColor], colorsOf(1), colorsOf(2), colorsOf(3)].map(colors => rangeOf(colors, tolerance)),
  );
  const probeMarks = stencilOf(marks, anchor, probes, kindOf);
  const detailMarks = stencilOf(marks, anchor, details, kindOf);
  const sideMarks = sides.map(side => [stencilOf(marks, anchor, side, () => 0), moreThanHalf(side)] as const);

  // What is far from the main colour tells places apart soonest.
  const allPixels = comparisonOf(
    anchor,
    scored.toSorted((a, b) => fromMain(b) - fromMain(a)),
    search,
  );
  const detailPixels = comparisonOf(anchor, details, search);
  const sidesInMain = sides.map(side => comparisonOf(anchor, side, search, mainColor));
  const hasMost = (pixels: Comparison, place: number) =>
    countMisses(pixels, search.raw, place, tolerance) < pixels.offsets.length / 2;

  const countOfMain = scored.filter(pixel => fromMain(pixel) === 0).length;
  let mainAreas: BoxSums | undefined;
  let looks = 0;
  /** At least so many pixels differ, wherever the others are. */
  const missingMain = (place: number) => {
    if (++looks === MANY_LOOKS) mainAreas = boxSums(search, (x, y) => marks.wordAt(x, y, 0));
    if (!mainAreas) return 0;
    const [x, y] = [place % search.width, Math.floor(place / search.width)];
    return countOfMain - countIn(mainAreas, x, y, anchor.width, anchor.height);
  };

  return {
    worthALook(x, y) {
      const places = whereMarked(marks, x, y, probeMarks, neededProbes);
      if (places === 0) return 0;
      let doubtful = places & ~whereMarked(marks, x, y, detailMarks, moreThanHalf(details));
      let refused = 0;
      for (const [side, needed] of sideMarks) {
        if (doubtful === 0) break;
        const clean = doubtful & whereMarked(marks, x, y, side, needed);
        refused |= clean;
        doubtful ^= clean;
      }
      return places & ~refused;
    },
    missesAt(place, limit) {
      if (!task.hasProbes(place) || missingMain(place) > limit) return Infinity;
      const isClean = sidesInMain.some(side => hasMost(side, place));
      if (isClean && !hasMost(detailPixels, place)) return Infinity;
      return countMisses(allPixels, search.raw, place, tolerance, limit);
    },
  };
}

const moreThanHalf = (pixels: number[]) => Math.floor(pixels.length / 2) + 1;

/** Groups pixels by the edge of the picture that is nearest to them. */
function sidesOf({ width, height }: Picture, pixels: number[]): number[][] {
  const sides: number[][] = [[], [], [], []];
  for (const pixel of pixels) {
    const x = pixel % width;
    const y = Math.floor(pixel / width);
    const distances = [x, y, width - 1 - x, height - 1 - y];
    sides[distances.indexOf(Math.min(...distances))]!.push(pixel);
  }
  return sides;
}

/** Sorts pixels by brightness into three kinds: 1 to 3. */
function kindsOf(raw: Uint8Array, pixels: number[]): Map<number, number> {
  const brightness = (pixel: number) => raw[3 * pixel]! + raw[3 * pixel + 1]! + raw[3 * pixel + 2]!;
  const sorted = [...new Set(pixels)].sort((a, b) => brightness(a) - brightness(b));
  return new Map(sorted.map((pixel, index) => [pixel, 1 + Math.floor((3 * index) / sorted.length)]));
}

function medianColor(raw: Uint8Array, pixels: number[]): Color {
  const median = (channel: number) =>
    Uint8Array.from(pixels, pixel => raw[3 * pixel + channel]!).sort()[pixels.length >> 1]!;
  return [median(0), median(1), median(2)];
}
