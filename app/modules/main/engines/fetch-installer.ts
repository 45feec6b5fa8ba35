// Fetches what an engine is installed from: from one source after the other, until the user cancels.
import type { InstallSlot } from '../environment/_env-shared';
import { DISK_FULL } from '../environment/fetch-file';
import type { Tell } from '../environment/install-progress';
import { CANCELLED } from './download';
import type { ModelShared } from './model-shared';

export interface Source {
  label: string;
  url: string;
}

interface Wanted {
  shared: Pick<ModelShared, 'downloadWithResume' | '_modelDownloads'>;
  slot: InstallSlot;
  destPath: string;
  sources: readonly Source[];
  tell: Tell;
  /** The line for the page. */
  showProgress(done: number, total: number, percent: number, speed: number): string;
  /** Hears of a source that has broken off, and how much is kept for the next. */
  onBroken(source: Source, done: number, reason: string): void;
}

export function stopIfCancelled(slot: InstallSlot, tell: Tell): void {
  if (!slot.canceled) return;
  tell('[取消] 已取消安装');
  throw new Error(CANCELLED);
}

/** Answers the source that had it, or the last one's error. */
export async function fetchInstaller(wanted: Wanted): Promise<{ source: Source } | { error: string }> {
  const { shared, slot, destPath, sources, tell } = wanted;
  const key = slot.downloadKey!;
  let error = '';
  for (const source of sources) {
    stopIfCancelled(slot, tell);
    tell(`[下载] 尝试 ${source.label} — ${source.url} → 保存到: ${destPath}`);
    const result = await shared.downloadWithResume({
      key,
      url: source.url,
      destPath,
      maxRetries: 3,
      onLog: tell,
      onProgress(...progress) {
        const running = shared._modelDownloads.get(key);
        if (running && slot.canceled) running.canceled = true;
        tell(`\r${wanted.showProgress(...progress)}`);
      },
      onFinalFail(done, _total, reason) {
        // The download may have been cancelled by its own name.
        if (reason === CANCELLED) slot.canceled = true;
        wanted.onBroken(source, done, reason);
      },
    });
    stopIfCancelled(slot, tell);
    if (result.success) return { source };
    error = result.error;
    if (!error.includes(DISK_FULL)) continue;
    // Another source would be of no help.
    tell(`[ERROR] ${error}`);
    throw new Error(error);
  }
  return { error };
}
