// The bytes of a text file that the agent writes: UTF-8, with a byte-order mark only where one is needed.
import { isAscii } from 'node:buffer';

const MARK = Buffer.from('\u{FEFF}');

/** Without the mark, Windows PowerShell reads a script in the machine's old code page. */
const needsMark = (path: string, text: Buffer) => /\.ps[dm]?1$/i.test(path) && !isAscii(text);

export function textToStore(path: string, text: Buffer, wasMarked = false): Buffer {
  const isMarked = text.subarray(0, MARK.length).equals(MARK);
  return !isMarked && (wasMarked || needsMark(path, text)) ? Buffer.concat([MARK, text]) : text;
}
