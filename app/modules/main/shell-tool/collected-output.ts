// What a command prints, kept as bytes until it has ended: the beginning and the end of a flood.
import { decodeCut, decodeOut } from '../files/decode-out';

/** Kept of each output stream, up to the piece that crosses it. */
export const _MAXBUF = 8 * 1024 * 1024;

export interface Output {
  start: Uint8Array[];
  /** So many bytes were dropped here. */
  missing: number;
  end: Uint8Array[];
  /** The command was stopped while it printed. */
  isCut: boolean;
}

export const textOutput = (text: string): Output => ({
  start: [Buffer.from(text)],
  missing: 0,
  end: [],
  isCut: false,
});

const BLOCK_BYTES = 64 * 1024;

/** Gathers small pieces in blocks: a command may print a million of them, and each one handed over takes its time. */
export function createCollector() {
  const start: Buffer[] = [];
  const end: Buffer[] = [];
  let pieces = start;
  let block = Buffer.alloc(0);
  let filled = 0;
  let kept = 0;
  let missing = 0;
  return {
    add(piece: Buffer) {
      if (piece.length > block.length - filled) {
        if (kept >= _MAXBUF / 2) pieces = end;
        block = Buffer.allocUnsafeSlow(Math.max(piece.length, BLOCK_BYTES));
        filled = 0;
        pieces.push(block);
      }
      filled += piece.copy(block, filled);
      pieces[pieces.length - 1] = block.subarray(0, filled);
      kept += piece.length;
      while (end.length > 0 && kept - end[0]!.length >= _MAXBUF) {
        const { length } = end.shift()!;
        kept -= length;
        missing += length;
      }
    },
    result: (isCut: boolean): Output => ({ start, missing, end, isCut }),
  };
}

const GAP = /…（中间 \d+ 字节太多，没有保留）…/;

/** Whether bytes of the output are missing from its text. */
export const hasGap = (text: string) => GAP.test(text);

export function textOf({ start, missing, end, isCut }: Output): string {
  const decode = isCut ? decodeCut : decodeOut;
  const beginning = Buffer.concat(start);
  if (missing === 0) return decode(Buffer.concat([beginning, ...end]));
  return `${decodeCut(beginning)}\n…（中间 ${missing} 字节太多，没有保留）…\n${decode(fromCharacter(Buffer.concat(end)))}`;
}

/** Without the rest of a character whose beginning is missing. */
function fromCharacter(bytes: Buffer): Buffer {
  const start = bytes.subarray(0, 4).findIndex(byte => (byte & 0xc0) !== 0x80);
  return bytes.subarray(Math.max(start, 0));
}
