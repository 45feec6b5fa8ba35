// Shortened copies of parameters and results, for progress events and log lines.

const LONGEST_TEXT = 300;
const HEAD = 200;
const TAIL = 100;
const LONGEST_LIST = 5;

/** A long text keeps its tail too: the path of a file that a tool made usually stands at the end. */
export function shorten(value: unknown): unknown {
  if (typeof value === 'string') {
    return value.length > LONGEST_TEXT ? `${value.slice(0, HEAD)} …(中略)… ${value.slice(-TAIL)}` : value;
  }
  if (typeof value !== 'object' || value === null) return value;
  if (!Array.isArray(value)) {
    return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, shorten(member)]));
  }
  const head = value.slice(0, LONGEST_LIST).map(shorten);
  return value.length > LONGEST_LIST ? [...head, `…共${value.length}项`] : head;
}
