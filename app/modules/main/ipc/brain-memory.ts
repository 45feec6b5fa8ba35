// Request channels: the project brain's memory. Every refusal is an answer.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { MemoryOperation } from '../../../../ai/tools/brain-memory';
import type { Refusal } from '../../../channels/replies';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { isRecord } from '../../../common/is-record';
import { findKitModule } from '../brain/kit';
import { userBrainDir } from '../brain/user-brain';
import { readRecord } from '../files/json-file';
import type { HandlerDeps } from './deps';

export function register({ channels }: HandlerDeps): void {
  channels.handle('brain-memory-list', (_event, rootPath) =>
    answer(() => {
      const root = String(rootPath ?? '');
      if (!existsSync(root)) throw new Error(`项目目录不存在：${root}`);
      return { ...findMemory().list(root, userBrainDir()), ...attempt(() => learningIn(root)) };
    }),
  );
  channels.handle('brain-memory-ops', (_event, request) =>
    answer(() => {
      const { rootPath, op } = request ?? {};
      const root = String(rootPath ?? '');
      if (!existsSync(root)) throw new Error('项目目录不存在');
      if (!isRecord(op) || !op['type']) throw new Error('缺少操作类型');
      return findMemory().ops(root, op as unknown as MemoryOperation, userBrainDir());
    }),
  );
}

function answer<Reply>(ask: () => Reply): Reply | Refusal {
  try {
    return ask();
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}

function findMemory() {
  const memory = findKitModule('brain-memory', [
    'base/ai/tools',
    'application/ai/tools',
    'resources/ai/tools',
  ]);
  if (!memory) throw new Error('记忆工具未随客户端分发，请更新 VQR 桌面端');
  return memory;
}

/** Whether the agent may learn from the project by itself, where its settings tell. */
function learningIn(root: string): { auto_learn: boolean } | undefined {
  const file = ['.vqr', 'ai'].map(folder => join(root, folder, 'brain.json')).find(path => existsSync(path));
  const settings = readRecord<{ auto_learn?: unknown }>(file ?? '');
  return settings && { auto_learn: settings.auto_learn !== false };
}
