// Lists other long work among the downloads, so that it is cancelled like one.
import { CANCELLED, type DownloadSlot } from './download';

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
  const slot: DownloadSlot = { canceled: false, destPath };
  running.set(key, slot);
  try {
    return await cancellable(slot, work);
  } finally {
    if (running.get(key) === slot) running.delete(key);
  }
}
