// Finds an anchor that is nearly plain, such as an empty input box. It resembles blank areas everywhere, so its pixels
// are not compared one by one: what a place has of the anchor's main colours is counted.
import type { AnchorPlaces, AnchorTask } from './anchor-places';
import { boxSums, countIn } from './box-sums';
import { markColors, rangeOf, stencilOf, whereMarked } from './color-marks';
import { colorAt, comparisonOf, countMisses, type Picture } from './pixels';

/** Each of the most frequent colours is a kind of its own, and all others are one together. */
const MAIN_KINDS = [0, 1, 2];
const OTHERS = 3;

export function searchPlain(task: AnchorTask): AnchorPlaces {
  const { anchor, search, tolerance, neededProbes } = task;
  const { scored, probes } = task.pattern;
  const kinds = kindsOf(anchor);
  const ranges = [...MAIN_KINDS, OTHERS].map(kind =>
    rangeOf(
      scored.filter(pixel => kinds[pixel] === kind).map(pixel => colorAt(anchor.raw, pixel)),
      tolerance,
    ),
  );
  const marks = markColors(search, ranges);
  const probeMarks = stencilOf(marks, anchor, probes, probe => kinds[probe]!);
  const unlike = MAIN_KINDS.map(kind => boxSums(search, (x, y) => ~marks.wordAt(x, y, kind)));
  const boxes = boxesOf(anchor, kinds).filter(({ kind }) => kind !== OTHERS);
  // A large box with another content decides soonest.
  boxes.sort((a, b) => b.width * b.height - a.width * a.height);
  const otherPixels = comparisonOf(
    anchor,
    scored.filter(pixel => kinds[pixel] === OTHERS),
    search,
  );

  return {
    worthALook: (x, y) => whereMarked(marks, x, y, probeMarks, neededProbes),
    missesAt(place, limit) {
      const x = place % search.width;
      const y = Math.floor(place / search.width);
      let misses = 0;
      for (const box of boxes) {
        misses += countIn(unlike[box.kind]!, x + box.x, y + box.y, box.width, box.height);
        if (misses > limit) return misses;
      }
      if (!task.hasProbes(place)) return Infinity;
      return misses + countMisses(otherPixels, search.raw, place, tolerance, limit - misses);
    },
  };
}

/** For each pixel the rank of its colour among the most frequent ones. */
function kindsOf({ raw, width, height }: Picture): Uint8Array {
  const colors = Uint32Array.from({ length: width * height }, (_, pixel) => {
    const [red, green, blue] = colorAt(raw, pixel);
    return (red << 16) | (green << 8) | blue;
  });
  const counts = new Map<number, number>();
  for (const color of colors) counts.set(color, (counts.get(color) ?? 0) + 1);
  const ranked = [...counts].sort(([, a], [, b]) => b - a).map(([color]) => color);
  const ranks = new Map(ranked.slice(0, MAIN_KINDS.length).map((color, rank) => [color, rank]));
  return Uint8Array.from(colors, color => ranks.get(color) ?? OTHERS);
}

/** A part of the anchor in which all pixels are of one kind. */
interface Box {
  kind: number;
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Runs of pixels, each joined with an equal one above it. */
function boxesOf({ width, height }: Picture, kinds: Uint8Array): Box[] {
  const boxes: Box[] = [];
  let above = new Map<number, Box>();
  for (let y = 0; y < height; y++) {
    const row = new Map<number, Box>();
    for (let x = 0, end = 0; x < width; x = end) {
      const kind = kinds[y * width + x]!;
      while (end < width && kinds[y * width + end] === kind) end++;
      const upper = above.get(x);
      const isSame = upper?.kind === kind && upper.width === end - x;
      const box = isSame ? upper : { kind, x, y, width: end - x, height: 0 };
      box.height++;
      if (!isSame) boxes.push(box);
      row.set(x, box);
    }
    above = row;
  }
  return boxes;
}
