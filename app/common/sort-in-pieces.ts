// Sorts lists of any length without holding up everything else.
import { setImmediate as nextTurn } from 'node:timers/promises';

const PIECE = 2000;

/** Items that compare as equal keep their order. */
export async function sortInPieces<Item>(
  items: readonly Item[],
  compare: (a: Item, b: Item) => number,
): Promise<Item[]> {
  if (items.length <= PIECE) return [...items].sort(compare);
  const middle = items.length >> 1;
  const left = await sortInPieces(items.slice(0, middle), compare);
  const right = await sortInPieces(items.slice(middle), compare);
  const sorted: Item[] = [];
  for (let l = 0, r = 0; sorted.length < items.length; ) {
    if (sorted.length % PIECE === 0) await nextTurn();
    const takesLeft = r === right.length || (l < left.length && compare(left[l]!, right[r]!) <= 0);
    sorted.push(takesLeft ? left[l++]! : right[r++]!);
  }
  return sorted;
}
