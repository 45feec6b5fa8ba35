// Channels of the model library: a first failure ends the group.
import type { IpcMainInvokeEvent } from 'electron';
import type { ModelShared } from '../../engines/model-shared';
import type { Report } from '../../engines/ollama-models';
import * as comfyuiFiles from './model-library/comfyui-files';
import * as config from './model-library/config';
import * as download from './model-library/download';
import * as ollama from './model-library/ollama';

export function setupLibrary(shared: ModelShared): void {
  const reportTo =
    (event: IpcMainInvokeEvent): Report =>
    (model, phase) =>
    (downloaded, total, percent, speed) =>
      shared._safeSend(event, 'model-progress', { model, phase, downloaded, total, percent, speed });

  ollama.register(shared, reportTo);
  download.register(shared);
  comfyuiFiles.register(shared, reportTo);
  config.register(shared, reportTo);
}
