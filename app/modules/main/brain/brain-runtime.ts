// Tells when the brain's modules have changed on disk since the program started: it goes on with the old ones.
import { statSync } from 'node:fs';
import { join } from 'node:path';
import type { StaleRuntime } from '../../../channels/cockpit';
import { attempt } from '../../../common/attempt';

/** Relative to the folder that holds the program folder. */
export const WATCH_FILES = [
  'ai/tools/brain-ticket.js',
  'ai/tools/brain-paths.js',
  'ai/tools/brain-memory.js',
  'app/modules/main/brain/brain-sessions.js',
  'app/modules/main/ipc/brain-panel.js',
  'app/modules/main/brain/templates/brain-templates.js',
  'app/modules/main/pipeline/pipeline-store.js',
  'app/modules/main/tools/pipeline_status.js',
];

/** For files that were written while the program started. */
const TOLERANCE_MS = 2000;

export const processStartedAt = () => Date.now() - Math.round(process.uptime() * 1000);

export function check(baseDir: string): StaleRuntime {
  const startedAt = processStartedAt();
  const writtenAt = (file: string) => attempt(() => statSync(join(baseDir, file)).mtimeMs, 0);
  const newerFiles = WATCH_FILES.filter(file => writtenAt(file) > startedAt + TOLERANCE_MS);
  const hint = newerFiles.length > 0 ? wordHint(newerFiles) : null;
  return { stale: hint !== null, newerFiles, startedAt, hint };
}

function wordHint(files: string[]): string {
  const named = files.slice(0, 3).join('、') + (files.length > 3 ? ' 等' : '');
  return `本次启动后，共享大脑的 ${files.length} 个代码文件有更新（${named}）——**重启客户端才能生效**（当前显示的是启动时加载的旧版本）`;
}
