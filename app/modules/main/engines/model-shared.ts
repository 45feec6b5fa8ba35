// What the requests of the local engines and of the model library share: one record of lists and helpers.
import type { ChildProcess } from 'node:child_process';
import { connect } from 'node:net';
import type { BrowserWindow, WebContents } from 'electron';
import { type ChannelRegistry, type PushChannels, pushIfThere } from '../../../channels';
import { messageOf } from '../../../common/error-text';
import type { WriteLog } from '../../../common/logger';
import { getComfyUIBasedir } from '../data/vqr-root';
import { _spawnPython, NPM_DEPS, PY_DEPS, spawnEnvPy } from '../processes/env-py';
import { createDownloader, type DownloadSlot } from './download';
import { chosenFolder } from './local-models';
import { getSystemProxyUrl } from './system-proxy';

/** What start-up hands to the channel groups. */
export interface SharedDeps {
  channels: ChannelRegistry;
  mainWindow: BrowserWindow;
  writeLog: WriteLog;
  getToolsDir(): string;
}

/** A running install. A cancellation marks and stops it; the install itself removes it from the list. */
export interface InstallSlot {
  child?: ChildProcess | null;
  /** To be deleted after a cancellation. */
  tempFiles: string[];
  canceled: boolean;
  /** Names its download. */
  downloadKey?: string;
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
    _installProcesses: new Map<string, InstallSlot>(),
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

const OLLAMA_PORT = 11434;
const CONNECT_MS = 3000;

/** Whether the model runner takes connections. */
function checkOllamaApi(writeLog: WriteLog): Promise<boolean> {
  return new Promise(resolve => {
    const end = (problem?: string) => {
      socket.destroy();
      if (problem) writeLog('警告', '环境部署', problem);
      resolve(!problem);
    };
    const socket = connect({ port: OLLAMA_PORT, host: '127.0.0.1', timeout: CONNECT_MS }, () => end());
    socket.once('error', error => end(`Ollama 11434 TCP 连接失败: ${messageOf(error)}`));
    socket.once('timeout', () => end('Ollama 11434 TCP 连接超时'));
  });
}
