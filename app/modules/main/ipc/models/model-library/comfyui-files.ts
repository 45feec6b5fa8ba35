// Request channels: the workflow engine's model files.
import type { IpcMainInvokeEvent } from 'electron';
import {
  deleteModelFile,
  fetchModel,
  findModels,
  importModel,
  modelsFolder,
  placeOf,
} from '../../../engines/comfyui-models';
import { fileNameIn } from '../../../engines/download';
import { chooseFolder } from '../../../engines/local-models';
import type { ModelShared } from '../../../engines/model-shared';
import type { Report } from '../../../engines/ollama-models';
import { done, orFailure, textOf } from '../../answer-install';

export function register(shared: ModelShared, reportTo: (event: IpcMainInvokeEvent) => Report): void {
  const { channels } = shared;
  channels.handle('download-comfyui-model', (event, url, name, targetDir, kind) =>
    orFailure(() => {
      const address = textOf(url);
      const file = placeOf(textOf(name) || fileNameIn(address), textOf(kind), textOf(targetDir) || undefined);
      return fetchModel(shared, address, file, reportTo(event));
    }),
  );
  channels.handle('check-comfyui-model-files', (_event, names) =>
    orFailure(async () => {
      const wanted = Array.isArray(names) ? names : [names];
      return { success: true as const, files: await findModels(wanted.map(textOf).filter(Boolean)) };
    }),
  );
  channels.handle('get-comfyui-models-dir', () =>
    orFailure(() => ({ success: true as const, dir: modelsFolder() })),
  );
  channels.handle('comfyui-import-model', (event, path, kind) =>
    orFailure(() => importModel(shared, textOf(path), textOf(kind), reportTo(event))),
  );
  channels.handle('set-comfyui-models-dir', (_event, dir) =>
    orFailure(() => {
      chooseFolder('comfyuiModelsDir', textOf(dir));
      return { success: true as const, dir: modelsFolder() };
    }),
  );
  channels.handle('delete-comfyui-file', (_event, name, kind) =>
    done(() => deleteModelFile(placeOf(textOf(name), textOf(kind)))),
  );
}
