// Request channels: the project brain's cockpit.
import { isRecord } from '../../../common/is-record';
import { map } from '../brain/brain-files-ipc';
import * as projectFiles from '../brain/brain-project-files';
import * as userGlobal from '../brain/brain-user-global';
import { cockpitStatus, type PollHint } from '../brain/cockpit/cockpit-status';
import { ownKitTool } from '../brain/kit';
import type { HandlerDeps } from './deps';

export function register({ channels, writeLog }: HandlerDeps): void {
  if (!ownKitTool('brain-paths')) {
    // An error would take the channels of the modules after this one along.
    writeLog('错误', 'IPC', '驾驶舱不可用：找不到 ai/tools/brain-paths');
    return;
  }
  channels.handle('brain-panel-status', (_event, rootPath, auth) =>
    cockpitStatus(textOf(rootPath), hintOf(auth)),
  );
  channels.handle('brain-open-user-global', (_event, key) => userGlobal.open(textOf(key)));
  channels.handle('brain-open-project-file', (_event, payload) => {
    const { rootPath, key } = isRecord(payload) ? payload : {};
    return projectFiles.open(textOf(rootPath), textOf(key));
  });
  channels.handle('brain-files-map', (_event, rootPath) => map(textOf(rootPath)));
}

const textOf = (value: unknown) => String(value ?? '');

function hintOf(auth: unknown): PollHint {
  const { sessionId, loggedIn, token, projectRoot } = isRecord(auth) ? auth : {};
  return {
    sessionId: textOf(sessionId),
    loggedIn,
    token: textOf(token),
    projectRoot: textOf(projectRoot),
  };
}
