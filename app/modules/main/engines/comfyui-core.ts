// What the requests for the workflow engine share.
import type { WebContents } from 'electron';
import type { WriteLog } from '../../../common/logger';
import { tellPage } from '../environment/install-progress';
import { portProblem } from '../processes/port-problem';
import { startAndSend } from '../processes/py_bridge';
import { _isNonFatalLine, extractComfyUIError, hasVcRuntimeFailure } from './comfyui-log';
import { hasSuitableGpu } from './graphics-card';
import { COMFYUI_PORT } from './local-api';
import { autoEnsureVcRedist } from './vc-runtime';

export type ComfyUICore = ReturnType<typeof makeCore>;

export const makeCore = ({ writeLog }: { writeLog: WriteLog }) => ({
  async checkComfyUIApiInternal(): Promise<boolean> {
    const problem = await portProblem(COMFYUI_PORT);
    if (problem) writeLog('警告', '环境部署', `ComfyUI ${COMFYUI_PORT} TCP ${problem}`);
    return !problem;
  },
  extractComfyUIError,
  hasVcRuntimeFailure,
  _isNonFatalLine,
  getSevenZipPath,
  hasSuitableGpu,
  autoEnsureVcRedist: (event?: { sender: WebContents }) =>
    autoEnsureVcRedist(writeLog, event ? tellPage(event) : () => {}),
});

/** The Python process finds one that was installed after the program's start, too. */
async function getSevenZipPath(): Promise<string | undefined> {
  const reply = await startAndSend('check_system_tool', { tool: '7z' }, 10_000);
  return (reply as { full_path?: string } | null)?.full_path;
}
