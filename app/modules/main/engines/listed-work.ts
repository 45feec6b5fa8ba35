// Lists other long work among the downloads, so that it is cancelled like one.
import { basename, sep } from 'node:path';
import { CANCELLED, type DownloadSlot } from './download';

/** Whoever asks twice would get everything twice. */
export function failIfListed(running: Map<string, DownloadSlot>, key: string): void {
  if (running.has(key)) throw new Error(`「${basename(key)}」正在处理中，请稍候`);
}

/** By the model's name. Model files are listed by their place: several kinds may use one name. */
export function cancelDownloads(running: Map<string, DownloadSlot>, model: string): boolean {
  const meant = [...running].filter(([key]) => key === model || key.endsWith(sep + model));
  for (const [, slot] of meant) {
    slot.canceled = true;
    slot.req?.destroy();
  }
  return meant.length > 0;
}

type Work<Result> = (signal: AbortSignal) => Promise<Result>;

/** A step that comes after a download, or work of its own. Fails as a cancelled download does. */
export async function cancellable<Result>(slot: DownloadSlot, work: Work<Result>): Promise<Result> {
  const stop = new AbortController();
  slot.req = { destroy: () => stop.abort() as never };
  if (slot.canceled) stop.abort();
  try {
    return await work(stop.signal);
  } catch (error) {
    throw slot.canceled ? new Error(CANCELLED) : error;
  }
}

export async function listedAsDownload<Result>(
  running: Map<string, DownloadSlot>,
  key: string,
  destPath: string,
  work: Work<Result>,
): Promise<Result> {
  failIfListed(running, key);
  const slot: DownloadSlot = { canceled: false, destPath };
  running.set(key, slot);
  try {
    return await cancellable(slot, work);
  } finally {
    running.delete(key);
  }
}
