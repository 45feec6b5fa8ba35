// Cancels the install behind a card, whoever runs it.
import { rm } from 'node:fs/promises';
import { _installProcesses, type InstallSlot } from '../environment/_env-shared';
import { killTree } from '../processes/kill-tree';
import type { ModelShared } from './model-shared';

type Running = Pick<ModelShared, '_installProcesses' | '_modelDownloads' | 'writeLog'>;

/** The install itself notices, ends and answers its own request. */
export async function cancelInstall(running: Running, cardId: string): Promise<void> {
  for (const ledger of [running._installProcesses, _installProcesses]) {
    const slot = ledger.get(cardId);
    if (!slot) continue;
    const kept = await cancel(slot, running);
    running.writeLog('信息', '环境部署', `取消安装: ${cardId}${kept}`);
  }
}

/** Answers what becomes of its files. */
async function cancel(slot: InstallSlot, { _modelDownloads }: Running): Promise<string> {
  slot.canceled = true;
  const download = slot.downloadKey === undefined ? undefined : _modelDownloads.get(slot.downloadKey);
  if (download) {
    download.canceled = true;
    download.req?.destroy();
  }
  // With all that it has started: an unpacker would go on writing into the next try's folder.
  if (slot.child) await killTree(slot.child);
  slot.child = null;
  if (slot.downloadKey !== undefined) return ' (保留半截文件供下次续传)';
  const files = slot.tempFiles.splice(0);
  for (const file of files) await rm(file, { force: true }).catch(() => {});
  return files.length > 0 ? ` (清理 ${files.length} 个临时文件)` : '';
}
