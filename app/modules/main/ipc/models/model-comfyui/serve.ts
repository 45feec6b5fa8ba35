// Request channels: the workflow engine's server.
import type { ComfyUICheck } from '../../../../../channels/engines';
import { messageOf } from '../../../../../common/error-text';
import type { ComfyUICore } from '../../../engines/comfyui-core';
import { ensureComfyUINodes } from '../../../engines/comfyui-nodes';
import { createComfyUIStart } from '../../../engines/comfyui-start';
import { stopComfyUI } from '../../../engines/comfyui-stop';
import { askEngine, COMFYUI_PORT } from '../../../engines/local-api';
import type { ModelShared } from '../../../engines/model-shared';
import { startAndSend } from '../../../processes/py_bridge';
import { answerInstall } from '../../answer-install';

const CHECK_MS = 10_000;
const CATALOGUE_MS = 8000;

export function register(shared: ModelShared, core: ComfyUICore): void {
  const { channels, getComfyUIDir, writeLog } = shared;
  channels.handle('check-comfyui', () =>
    startAndSend<ComfyUICheck>('check_comfyui', {}, CHECK_MS).catch(error => ({
      found: false,
      error: messageOf(error),
    })),
  );
  channels.handle('ensure-comfyui-nodes', async (_event, force) => {
    try {
      const installedAny = await ensureComfyUINodes(getComfyUIDir(), undefined, writeLog, Boolean(force));
      return { success: true, installedAny };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  });
  channels.handle('start-comfyui-serve', createComfyUIStart(shared, core));
  channels.handle('check-comfyui-api', async () => {
    try {
      return { running: await core.checkComfyUIApiInternal() };
    } catch (error) {
      return { running: false, error: messageOf(error) };
    }
  });
  channels.handle('get-comfyui-object-info', async () => {
    try {
      const nodeNames = await readNodeNames();
      return { success: true, nodeCount: nodeNames.length, nodeNames };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  });
  channels.handle('stop-comfyui-serve', event =>
    answerInstall(event, async tell => {
      await stopComfyUI(shared, tell);
      return { success: true };
    }),
  );
}

/** The kinds of node that the running server knows; what it says of each is long and stays here. */
async function readNodeNames(): Promise<string[]> {
  const pieces: Buffer[] = [];
  for await (const piece of await askEngine(COMFYUI_PORT, '/object_info', CATALOGUE_MS)) {
    pieces.push(piece as Buffer);
  }
  try {
    return Object.keys(JSON.parse(Buffer.concat(pieces).toString()));
  } catch (error) {
    throw new Error(`JSON parse failed: ${messageOf(error)}`);
  }
}
