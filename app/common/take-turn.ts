// Work that must not overlap: whoever writes the same place waits for each other.

const lastInTurn = new Map<string, Promise<unknown>>();

/** Starts when everything that was handed in before under the same key has ended, well or not. */
export function takeTurn<Result>(key: string, work: () => Promise<Result>): Promise<Result> {
  const turn = (lastInTurn.get(key) ?? Promise.resolve()).then(work, work);
  lastInTurn.set(key, turn);
  const leave = () => {
    if (lastInTurn.get(key) === turn) lastInTurn.delete(key);
  };
  turn.then(leave, leave);
  return turn;
}
