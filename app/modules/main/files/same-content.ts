// Whether two files hold the same, however large they are.
import { type FileHandle, open } from 'node:fs/promises';

const PIECE_BYTES = 1024 * 1024;

export async function haveSameContent(one: string, other: string): Promise<boolean> {
  const files: FileHandle[] = [];
  try {
    // Opened one after the other, so that when the second fails to open, the first is already in
    // the list and gets closed.
    for (const path of [one, other]) files.push(await open(path));
    for (let from = 0; ; from += PIECE_BYTES) {
      const [piece, counterpart] = await Promise.all(files.map(file => readPiece(file, from)));
      if (!piece!.equals(counterpart!)) return false;
      // Both pieces are equally long here. Two equal files of exactly 1 MiB need a second round,
      // whose empty pieces end the loop.
      if (piece!.length < PIECE_BYTES) return true;
    }
  } finally {
    for (const file of files) await file.close();
  }
}

async function readPiece(file: FileHandle, from: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(PIECE_BYTES), 0, PIECE_BYTES, from);
  // Cuts off the unread zeros, so that pieces of different length count as different.
  return buffer.subarray(0, bytesRead);
}
