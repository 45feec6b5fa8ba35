// Request channels: what the user has set for the local models, and model files of the user's own.
import { basename } from 'node:path';
import type { IpcMainInvokeEvent } from 'electron';
import { attempt } from '../../../../../common/attempt';
import { isRecord } from '../../../../../common/is-record';
import { chooseFolder, NOTHING_SET, readLocalModels, saveLocalModels } from '../../../engines/local-models';
import type { ModelShared } from '../../../engines/model-shared';
import { importLocalModel, type Report } from '../../../engines/ollama-models';
import { done, orFailure, textOf } from '../../answer-install';
import { pickPath } from '../../pick-path';

const MODELS = [
  { name: '模型文件', extensions: ['gguf', 'safetensors', 'ckpt', 'pt', 'pth', 'bin'] },
  { name: '所有文件', extensions: ['*'] },
];

export function register(shared: ModelShared, reportTo: (event: IpcMainInvokeEvent) => Report): void {
  const { channels, mainWindow } = shared;
  channels.handle('get-local-models-config', () => attempt(readLocalModels) ?? NOTHING_SET);
  channels.handle('save-local-models-config', (_event, data) =>
    done(() => {
      if (!isRecord(data)) throw new Error('配置不是 JSON 对象');
      saveLocalModels(data);
    }),
  );
  channels.handle('select-model-dir', (_event, defaultPath) =>
    pickPath(mainWindow, {
      title: '选择模型文件夹',
      defaultPath: textOf(defaultPath),
      properties: ['openDirectory', 'createDirectory'],
    }),
  );
  channels.handle('select-model-file', async (_event, opts) => {
    const { title, defaultPath, filters } = isRecord(opts) ? opts : {};
    const picked = await pickPath(mainWindow, {
      title: textOf(title) || '选择模型文件',
      defaultPath: textOf(defaultPath),
      filters: Array.isArray(filters) ? filters : MODELS,
      properties: ['openFile'],
    });
    return picked.canceled ? picked : { ...picked, name: basename(picked.path) };
  });
  channels.handle('ollama-import-local-gguf', (event, path, tag) =>
    orFailure(() => importLocalModel(shared, textOf(path), textOf(tag), reportTo(event))),
  );
  channels.handle('set-ollama-models-dir', (_event, dir) =>
    orFailure(() => ({ success: true as const, dir: chooseFolder('ollamaModelsDir', textOf(dir)) })),
  );
}
