// Makes text of what a web server has sent. It may be megabytes of anything, so this runs on a thread.
import { attempt } from '../../../common/attempt';
import { sniffDecode } from '../files/decode-out';
import { between, closingOf, elements, openingOf, replaceAt, withoutTags } from './markup';

export interface PageText {
  isHtml: boolean;
  title: string;
  /** What people read on a page, or anything else as it is, up to the limit: the main thread takes long texts slowly. */
  text: string;
  isTruncated: boolean;
  /** In characters, as it was sent. */
  size: number;
}

/** A page shows early what it is. */
const SNIFFED = 500;

export function readPage(body: Uint8Array, limit: number, contentType = ''): PageText {
  const page = decode(body, contentType);
  const isHtml = /<(?:html|body|head|meta)/i.test(page.slice(0, SNIFFED));
  const text = isHtml ? htmlToText(page) : page;
  return {
    isHtml,
    title: titleOf(page),
    size: page.length,
    text: text.slice(0, limit),
    isTruncated: text.length > limit,
  };
}

/** By the encoding that the server names, else by the one that the bytes show. */
function decode(body: Uint8Array, contentType: string): string {
  const named = /charset\s*=\s*"?([^";]*)/i.exec(contentType)?.[1]?.trim();
  if (!named) return sniffDecode(Buffer.from(body)).text;
  const decoder = attempt(() => new TextDecoder(named)) ?? new TextDecoder();
  // In one go Node.js 20 takes windows-1252 for Latin-1.
  return decoder.decode(body, { stream: true }) + decoder.decode();
}

/** The first title that is plain text. */
function titleOf(page: string): string {
  const opening = openingOf('title');
  const closing = /<\/title\s*>/iy;
  while (opening.test(page)) {
    const inner = page.indexOf('>', opening.lastIndex) + 1;
    const innerEnd = inner && page.indexOf('<', inner);
    if (innerEnd <= 0) return '';
    closing.lastIndex = innerEnd;
    if (innerEnd > inner && closing.test(page)) return page.slice(inner, innerEnd).trim();
    opening.lastIndex = innerEnd;
  }
  return '';
}

const LEFT_OUT = ['script', 'style', 'nav', 'footer', 'header', 'aside', 'noscript'];

/** In this order: an escaped reference comes out as the character that it stands for. */
const CHARACTERS = [
  ['&amp;', '&'],
  ['&lt;', '<'],
  ['&gt;', '>'],
  ['&quot;', '"'],
  ['&#39;', "'"],
  ['&nbsp;', ' '],
] as const;

/** Parts the cells of a row until the blanks around them are gone: an empty one at the beginning counts, too. */
const CELL_END = '\x1f';

const LAYS_OUT = /<(?:[uod]l|li|pre)(?=[\s/>])/i;
const BREAKS_LINE = /<(\/?)(?:br|p|div|h[1-6])(?=[\s/>])/gi;
const hasParagraphs = (cell: string) => cell.split(/<p(?=[\s/>])/i).length > 2;

/**
 * Makes one line of each row of a table. A row whose cells hold tables, lists, listings or several paragraphs lays out a
 * page: it stays as it is.
 */
function withRowsAsLines(page: string): string {
  const pieces = page.split(/(?=<\/?t(?:r|able)[\s>])/i);
  const asLines = (piece: string, index: number) => {
    const next = pieces[index + 1] ?? '';
    const isRow = /^<tr/i.test(piece) && next && !/^<table/i.test(next) && !LAYS_OUT.test(piece);
    if (isRow) return rowAsLine(piece);
    // The head of a table and its body are parted by tags alone.
    const isBorder = /^<\/tr/i.test(piece) && /^<tr/i.test(next) && !withoutTags(piece).trim();
    return isBorder ? '</tr>' : piece;
  };
  return pieces.map(asLines).join('');
}

function rowAsLine(row: string): string {
  const [start = '', ...cells] = row.split(/<t[dh](?=[\s/>])/i);
  // Forums put whole posts into a cell of its own.
  const isPost = cells.length === 1 && row.search(BREAKS_LINE) >= 0;
  if (isPost || cells.some(hasParagraphs)) return row;
  // Their tags become those of plain text, which break no line.
  const inLine = (cell: string) => `<i${cell.replace(/\s+/g, ' ').replace(BREAKS_LINE, ' <$1i')}`;
  return start.trimEnd() + cells.map(inLine).join(CELL_END);
}

function htmlToText(page: string): string {
  let text = page;
  for (const name of LEFT_OUT) {
    text = replaceAt(text, elements(text, openingOf(name), closingOf(name)));
  }
  text = replaceAt(text, between(text, '<!--', '-->'));
  text = withRowsAsLines(text)
    // Their closing tags may be left out.
    .replace(/<t[dh](?=[\s>])/gi, '\t$&')
    .replace(/(?:<\/(?:li|tr|d[dt])\s*>\s*)?<(?=(?:li|tr|d[dt]|p)[\s>])/gi, '\n<')
    .replace(/<br\s*\/?>/gi, '\n')
    .replace(/<\/(?:p|h[1-6]|title)\s*>/gi, '\n\n')
    .replace(/<\/(?:li|tr|div)\s*>/gi, '\n');
  text = withoutTags(text);
  for (const [reference, character] of CHARACTERS) text = text.replaceAll(reference, character);
  return text
    .replace(/\n\s+/g, blank => (blank.split('\n').length > 3 ? '\n\n' : blank))
    .trim()
    .split('\n')
    .map(line =>
      line
        .split(CELL_END)
        .map(cell => cell.trim())
        .join('\t'),
    )
    .join('\n');
}
