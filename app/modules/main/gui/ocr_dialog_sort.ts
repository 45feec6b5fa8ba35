// Turns the words that were read in a chat window into lines that say who wrote them: the other party stands on the
// left, the user on the right, and between them the time.

/** A word with its box in pixels of the chat's region. */
export interface OcrWord {
  text?: string | null;
  x?: number | null;
  y?: number | null;
  w?: number | null;
  h?: number | null;
}

export interface DialogSort {
  dialogText: string;
  looksLikeDialog: boolean;
  them: number;
  me: number;
  time: number;
}

const TAGS = { them: '【对方】', me: '【我】', time: '【时间】' };
type Role = keyof typeof TAGS;

/** Stands in for a missing height where two words may be parted by a blank. */
const USUAL_HEIGHT = 12;

interface Word {
  text: string;
  x: number;
  y: number;
  w: number;
  h: number;
}

interface Row {
  words: Word[];
  center: number;
  height: number;
}

export function sortDialogLines(words: unknown, regionW: unknown): DialogSort | null {
  if (!Array.isArray(words) || typeof regionW !== 'number' || !(regionW > 0 && regionW < Infinity))
    return null;
  const placed = words.flatMap(placedWord).sort((a, b) => a.y - b.y || a.x - b.x);
  if (placed.length === 0) return null;

  const lines = rowsOf(placed).map(({ words }) => {
    const sorted = words.toSorted((a, b) => a.x - b.x);
    return { role: roleOf(sorted, regionW), text: joinWords(sorted) };
  });
  const count = (role: Role) => lines.filter(line => line.role === role).length;
  const [them, me, time] = [count('them'), count('me'), count('time')];
  return {
    dialogText: lines.map(({ role, text }) => TAGS[role] + text).join('\n'),
    looksLikeDialog: them > 0 && me > 0,
    them,
    me,
    time,
  };
}

function placedWord(word: OcrWord | null | undefined): Word[] {
  const { text, x, y, w, h } = word ?? {};
  if (typeof text !== 'string' || !text || !Number.isFinite(x) || !Number.isFinite(y)) return [];
  return [{ text, x: x!, y: y!, w: w || 0, h: h || 0 }];
}

function rowsOf(words: Word[]): Row[] {
  const rows: Row[] = [];
  for (const word of words) {
    const center = word.y + word.h / 2;
    const row = rows.at(-1);
    if (row && Math.abs(center - row.center) <= 0.5 * Math.max(row.height, word.h)) {
      row.words.push(word);
      row.center = row.words.reduce((sum, { y, h }) => sum + y + h / 2, 0) / row.words.length;
      row.height = Math.max(row.height, word.h);
    } else {
      rows.push({ words: [word], center, height: word.h });
    }
  }
  return rows;
}

/** Chinese characters in boxes of their own stay together, English words stay apart. */
function joinWords(words: Word[]): string {
  let line = '';
  words.forEach(({ text, x, h }, index) => {
    const previous = words[index - 1];
    const isApart = previous && x - (previous.x + previous.w) > 0.3 * (h || USUAL_HEIGHT);
    line += isApart ? ` ${text}` : text;
  });
  return line;
}

function roleOf(words: Word[], regionW: number): Role {
  const left = words[0]!.x;
  const right = Math.max(...words.map(({ x, w }) => x + w));
  if (left <= 0.3 * regionW) return 'them';
  return right >= 0.7 * regionW ? 'me' : 'time';
}
