// The search for an anchor done the plain way: every place, pixel by pixel. Slow, and easy to check by reading.
import type { Picture } from '../../../../app/modules/main/gui/pixels';
import type { Candidate, TemplateMatch } from '../../../../app/modules/main/gui/rpa_template_match';

const pixelOf = ({ raw, width }: Picture, x: number, y: number) => {
  const at = 3 * (y * width + x);
  return [raw[at]!, raw[at + 1]!, raw[at + 2]!];
};
const difference = (a: number[], b: number[]) => Math.max(...a.map((value, i) => Math.abs(value - b[i]!)));
const thin = <Item>(list: Item[], count: number) =>
  list.length <= count
    ? list
    : Array.from({ length: count }, (_, i) => list[Math.floor((i * list.length) / count)]!);

interface Spot {
  x: number;
  y: number;
  color: number[];
}

function spotsOf(anchor: Picture) {
  const { width, height } = anchor;
  const all: Spot[] = [];
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) all.push({ x, y, color: pixelOf(anchor, x, y) });

  const corners = [
    [0, 0],
    [width - 1, 0],
    [0, height - 1],
    [width - 1, height - 1],
  ].map(([x, y]) => pixelOf(anchor, x!, y!));
  const votes = corners.map(corner => corners.filter(other => difference(corner, other) <= 30).length);
  const background = corners[votes.indexOf(Math.max(...votes))]!;
  const foreground = all.filter(({ color }) => difference(color, background) > 48);

  const isInner =
    (margin: number) =>
    ({ x, y }: Spot) =>
      Math.min(x, y, width - 1 - x, height - 1 - y) >= margin;
  const frame = foreground.filter(spot => !isInner(1)(spot));
  const buckets = frame.map(({ color }) => color.map(value => value >> 4).join());
  const largest = Math.max(0, ...buckets.map(bucket => buckets.filter(other => other === bucket).length));
  const inner = foreground.filter(isInner(2));
  const hasFrame =
    foreground.length >= 32 &&
    width >= 8 &&
    height >= 8 &&
    frame.length >= 8 &&
    largest / frame.length >= 0.85;
  const isEnough = inner.length >= Math.max(16, Math.floor(0.2 * foreground.length));
  const pattern = hasFrame && isEnough ? inner : foreground;

  const isPlain = pattern.length < Math.max(16, Math.floor(0.01 * all.length));
  if (isPlain) return { scored: all, background: [], isPlain };
  return {
    scored: thin(pattern, 2000),
    background: all.filter(spot => difference(spot.color, background) <= 48),
    isPlain,
  };
}

/** Unlike the quick one it answers every candidate, also those that overlap. */
export function plainScan(anchor: Picture, search: Picture, tolerance = 30): TemplateMatch {
  const { scored, background, isPlain } = spotsOf(anchor);
  const probes = thin(scored, 20);
  const needed = Math.max(1, Math.ceil(0.55 * probes.length));
  const main = [0, 1, 2].map(
    channel => scored.map(({ color }) => color[channel]!).sort((a, b) => a - b)[scored.length >> 1]!,
  );
  const details = thin(
    scored.filter(({ color }) => difference(color, main) >= 2 * tolerance),
    20,
  );
  const sideOf = ({ x, y }: Spot) => {
    const distances = [x, y, anchor.width - 1 - x, anchor.height - 1 - y];
    return distances.indexOf(Math.min(...distances));
  };
  const sidesInMain = [0, 1, 2, 3].map(side =>
    thin(
      background.filter(spot => sideOf(spot) === side && difference(spot.color, main) >= tolerance),
      20,
    ).map(spot => ({ ...spot, color: main })),
  );

  const countMatches = (spots: Spot[], left: number, top: number) => {
    let matches = 0;
    for (const { x, y, color } of spots) {
      const at = 3 * ((top + y) * search.width + left + x);
      if (color.every((value, channel) => Math.abs(value - search.raw[at + channel]!) < tolerance)) matches++;
    }
    return matches;
  };

  const candidates: Candidate[] = [];
  let best: Candidate = { x: 0, y: 0, score: 0 };
  for (let y = 0; y <= search.height - anchor.height; y++) {
    for (let x = 0; x <= search.width - anchor.width; x++) {
      const matches = (spots: Spot[]) => countMatches(spots, x, y);
      if (matches(probes) < needed) continue;
      const isClean = sidesInMain.some(side => 2 * matches(side) > side.length);
      if (isClean && 2 * matches(details) <= details.length) continue;
      const misses = scored.length - matches(scored);
      const least = isPlain ? Math.max(0.7, best.score - 0.03) : 0.7;
      if (misses > Math.floor(scored.length * (1 - least))) continue;
      const found = { x, y, score: (scored.length - misses) / scored.length };
      const isBest = found.score > best.score;
      if (isBest) best = found;
      if (isBest || !isPlain || candidates.length < 256) candidates.push(found);
    }
  }
  return { ...best, candidates, fg: scored.length, isPlain };
}
