import { UnreadableLine } from './danger/syntax-tree';

/** Reads something of a command line; nothing where nobody can be sure to read the line as its shell does. */
export function ifReadable<Result>(read: () => Result): Result | undefined {
  try {
    return read();
  } catch (error) {
    if (error instanceof UnreadableLine) return undefined;
    throw error;
  }
}
