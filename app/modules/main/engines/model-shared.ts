// What the requests of the local engines and of the model library share: one record of lists and helpers.
import type { BrowserWindow, WebContents } from 'electron';
import { type ChannelRegistry, type PushChannels, pushIfThere } from '../../../channels';
import type { WriteLog } from '../../../common/logger';
import { getComfyUIBasedir } from '../data/vqr-root';
import type { InstallLedger } from '../environment/_env-shared';
import { getSystemProxyUrl } from '../environment/system-proxy';
import { _spawnPython, NPM_DEPS, PY_DEPS, spawnEnvPy } from '../processes/env-py';
import { portProblem } from '../processes/port-problem';
import { createDownloader, type DownloadSlot } from './download';
import { OLLAMA_PORT } from './local-api';
import { chosenFolder } from './local-models';

/** What start-up hands to the channel groups. */
export interface SharedDeps {
  channels: ChannelRegistry;
  mainWindow: BrowserWindow;
  writeLog: WriteLog;
  getToolsDir(): string;
}

export type ModelShared = ReturnType<typeof createModelShared>;

/** Every record has lists of its own: what one knows of can't be cancelled through another. */
export function createModelShared(deps: SharedDeps) {
  const _modelDownloads = new Map<string, DownloadSlot>();
  return {
    ...deps,
    PY_DEPS,
    NPM_DEPS,
    spawnEnvPy,
    _spawnPython,
    /** By the card that shows the install. */
    _installProcesses: new Map() as InstallLedger,
    _modelDownloads,
    downloadWithResume: createDownloader(_modelDownloads),
    getComfyUIDir: getComfyUIBasedir,
    getCustomComfyUIModelsDir: () => chosenFolder('comfyuiModelsDir'),
    getCustomOllamaModelsDir: () => chosenFolder('ollamaModelsDir'),
    getSystemProxyUrl,
    checkOllamaApiInternal: () => checkOllamaApi(deps.writeLog),
    _safeSend,
    _registerDestroyCleanup,
  };
}

type Caller = { sender: WebContents };

const _safeSend = <C extends keyof PushChannels>(
  { sender }: Caller,
  channel: C,
  ...args: Parameters<PushChannels[C]>
) => pushIfThere(sender, channel, ...args);

/** Cleans up when the page goes away. Answers how to call that off. */
function _registerDestroyCleanup({ sender }: Caller, cleanUp: () => void): () => void {
  sender.once('destroyed', cleanUp);
  return () => void sender.off('destroyed', cleanUp);
}

/** Whether the model runner takes connections. */
async function checkOllamaApi(writeLog: WriteLog): Promise<boolean> {
  const problem = await portProblem(OLLAMA_PORT);
  if (problem) writeLog('警告', '环境部署', `Ollama ${OLLAMA_PORT} TCP ${problem}`);
  return !problem;
}
