// Finds places in markup by pattern, without building a tree: an element ends at the first closing tag of its name. A
// search goes on where the last one ended, or ends for good, so that no text can make it slow.

export interface Place {
  start: number;
  end: number;
}

export interface Element extends Place {
  tag: string;
  inner: string;
}

export const openingOf = (name: string) => new RegExp(`<${name}(?=[\\s/>])`, 'gi');
export const closingOf = (name: string) => new RegExp(`</${name}\\s*>`, 'gi');

/** The patterns find where an opening tag begins and a whole closing tag. */
export function* elements(
  markup: string,
  opening: RegExp,
  closing: RegExp,
  isWanted = (_tag: string) => true,
): Generator<Element> {
  for (let from = 0; ; ) {
    opening.lastIndex = from;
    const start = opening.exec(markup)?.index;
    const tagEnd = start === undefined ? 0 : markup.indexOf('>', opening.lastIndex) + 1;
    if (start === undefined || tagEnd === 0) return;
    const tag = markup.slice(start, tagEnd);
    from = tagEnd;
    if (!isWanted(tag)) continue;

    closing.lastIndex = tagEnd;
    const innerEnd = closing.exec(markup)?.index;
    if (innerEnd === undefined) return;
    from = closing.lastIndex;
    yield { start, end: from, tag, inner: markup.slice(tagEnd, innerEnd) };
  }
}

/** Everything from one mark to the next other one, both included, with at least so many characters between them. */
export function* between(text: string, first: string, last: string, atLeast = 0): Generator<Place> {
  for (let from = 0; ; ) {
    const start = text.indexOf(first, from);
    const inner = start + first.length;
    const innerEnd = start < 0 ? -1 : text.indexOf(last, inner);
    if (innerEnd < 0) return;
    if (innerEnd - inner < atLeast) {
      from = inner;
      continue;
    }
    from = innerEnd + last.length;
    yield { start, end: from };
  }
}

export function replaceAt(text: string, places: Iterable<Place>, by = ''): string {
  const kept: string[] = [];
  let from = 0;
  for (const { start, end } of places) {
    kept.push(text.slice(from, start));
    from = end;
  }
  kept.push(text.slice(from));
  return kept.join(by);
}

export const withoutTags = (markup: string) => replaceAt(markup, between(markup, '<', '>'));
