// Reads lines out of the middle of a text file of any size: only those lines are held in memory.
import { isUtf8 } from 'node:buffer';
import { type FileHandle, open } from 'node:fs/promises';
import { declaredEncoding, decodeStored, type Encoding, hasUtf8Line, openUtf8Length } from './decode-out';

export interface LineRange {
  text: string;
  encoding: Encoding;
  /** Of the whole file: its last line feed is followed by one more, empty, line. */
  totalLines: number;
}

const PIECE_BYTES = 1024 * 1024;
const LINE_FEED = 10;

/**
 * The text is empty when the file ends before the first line asked for. `onKept` hears how many bytes of it are held; an
 * error that it throws ends the reading.
 */
export async function readLines(
  path: string,
  first: number,
  last: number,
  onKept: (bytes: number) => void = () => {},
): Promise<LineRange> {
  const file = await open(path);
  try {
    const { buffer: head } = await file.read(Buffer.alloc(4), 0, 4, 0);
    const { encoding, start } = declaredEncoding(head);
    const wide = encoding === 'utf-16le';
    const unit = wide ? 2 : 1;
    const nextLineFeed = (piece: Buffer, from: number) =>
      wide ? piece.indexOf('\n', from, 'utf16le') : piece.indexOf(LINE_FEED, from);
    const kept: Buffer[] = [];
    let keptBytes = 0;
    let line = 1;
    let isStrictUtf8 = true;
    let hasUtf8 = false;

    for await (const piece of wholeCharacters(file, start, wide)) {
      isStrictUtf8 &&= isUtf8(piece);
      hasUtf8 ||= !encoding && hasUtf8Line(piece);
      let from = line >= first && line <= last ? 0 : piece.length;
      let to = piece.length;
      for (let at = nextLineFeed(piece, 0); at !== -1; at = nextLineFeed(piece, at + unit)) {
        line += 1;
        if (line === first) from = at + unit;
        else if (line === last + 1) to = at;
      }
      // The piece's memory is used again for the next one.
      if (from >= to) continue;
      kept.push(Buffer.from(piece.subarray(from, to)));
      keptBytes += to - from;
      onKept(keptBytes);
    }
    const found = encoding ?? (isStrictUtf8 ? 'utf-8' : 'gbk');
    const text = decodeStored(Buffer.concat(kept), { encoding: found, isMixed: hasUtf8 && found === 'gbk' });
    return { text, encoding: found, totalLines: line };
  } finally {
    await file.close();
  }
}

/** How many bytes at the end belong to the next piece. */
function openLength(piece: Buffer, wide: boolean): number {
  if (wide) return piece.length % 2;
  const lineEnd = piece.lastIndexOf(LINE_FEED) + 1;
  return lineEnd ? piece.length - lineEnd : openUtf8Length(piece);
}

/** The bytes of a file in pieces that end with a line, where they hold one, or between two characters. */
async function* wholeCharacters(file: FileHandle, start: number, wide: boolean): AsyncGenerator<Buffer> {
  const buffer = Buffer.allocUnsafe(PIECE_BYTES);
  let position = start;
  let held = 0;
  for (;;) {
    const { bytesRead } = await file.read(buffer, held, PIECE_BYTES - held, position);
    const filled = buffer.subarray(0, held + bytesRead);
    if (bytesRead === 0) return yield filled;
    position += bytesRead;
    held = openLength(filled, wide);
    yield filled.subarray(0, filled.length - held);
    buffer.copyWithin(0, filled.length - held, filled.length);
  }
}
