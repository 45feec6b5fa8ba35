// Gives the model runner a model file. The runner keeps a copy of its own; the file stays as it is.
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { text } from 'node:stream/consumers';
import { beginningOf } from '../files/file-kind';
import { answerOf, callOllama, isRefusal, requireSuccess } from './ollama-api';

const MARK = 'GGUF';
const PIECE_BYTES = 1024 * 1024;

/** Fails for any other kind of file: the runner would take all of it before it says so. */
export async function requireGguf(file: string): Promise<void> {
  const mark = await beginningOf(file, MARK.length);
  if (mark.toString('latin1') !== MARK) throw new Error(`「${basename(file)}」不是 GGUF 模型文件`);
}

/** The file is read twice: for the name by which the runner knows its content, and to hand it over. */
export async function importGguf(
  file: string,
  model: string,
  signal: AbortSignal,
  onBytes: (done: number, total: number) => void,
): Promise<void> {
  const { size } = await stat(file);
  let read = 0;
  async function* pieces() {
    for await (const piece of createReadStream(file, { highWaterMark: PIECE_BYTES, signal })) {
      read += piece.length;
      onBytes(Math.floor(read / 2), size);
      yield piece as Buffer;
    }
  }

  const hash = createHash('sha256');
  for await (const piece of pieces()) hash.update(piece);
  const digest = `sha256:${hash.digest('hex')}`;
  const blob = `/api/blobs/${digest}`;
  const isKnown = !isRefusal((await callOllama(blob, { method: 'HEAD', signal })).resume());
  if (!isKnown) {
    const reply = await callOllama(blob, { body: pieces(), signal });
    const said = await text(reply);
    if (isRefusal(reply)) throw new Error(`Ollama: HTTP ${reply.statusCode} ${said}`);
  }
  requireSuccess(await answerOf('/api/create', { model, files: { [basename(file)]: digest } }, { signal }));
}
