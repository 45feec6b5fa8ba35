// Request channels: the end of a programming task, and its pause while the agent waits for the user.
import { isRecord } from '../../../common/is-record';
import { cleanup, softenLock } from '../pipeline/pipeline-lifecycle';
import type { HandlerDeps } from './deps';

export function register({ channels, writeLog }: HandlerDeps): void {
  const log = (line: string) => writeLog('信息', 'PipelineLifecycle', `[PipelineLifecycle] ${line}`);

  channels.handle('pipeline-cleanup', (_event, payload) => {
    const { rootPath, sessionId, reason, archive } = requestOf(payload);
    const answer = cleanup({ rootPath, sessionId, reason: reason || 'unknown', archive });
    // The page asks after every task: one that ended well is no news.
    if (answer.ok && !answer.skipped && answer.action)
      log(`${sessionId} ${reason || 'unknown'} → ${answer.action}`);
    return answer;
  });

  channels.handle('pipeline-soften-lock', (_event, payload) => {
    const { rootPath, sessionId, reason } = requestOf(payload);
    const answer = softenLock({ rootPath, sessionId, reason });
    if (answer.ok) log(`锁降级 ${sessionId} → ${answer.action}`);
    return answer;
  });
}

function requestOf(payload: unknown) {
  const { rootPath, sessionId, reason, archive } = isRecord(payload) ? payload : {};
  return {
    rootPath: String(rootPath ?? ''),
    sessionId: String(sessionId || 'default'),
    reason: String(reason ?? ''),
    archive: archive === true,
  };
}
