// Request channels: the models that the model runner has.
import type { IpcMainInvokeEvent } from 'electron';
import { messageOf } from '../../../../../common/error-text';
import { listModels } from '../../../engines/installed-models';
import type { ModelShared } from '../../../engines/model-shared';
import {
  deleteModel,
  pullModel,
  type Report,
  runningModels,
  unloadModel,
} from '../../../engines/ollama-models';
import { stopOllamaServe } from '../../../engines/ollama-server';
import { done, orFailure, textOf } from '../../answer-install';

export function register(shared: ModelShared, reportTo: (event: IpcMainInvokeEvent) => Report): void {
  const { channels } = shared;
  channels.handle('ollama-list', () => listOf(listModels));
  channels.handle('stop-ollama-serve', () =>
    done(async () => {
      const problem = await stopOllamaServe();
      if (problem) throw new Error(problem);
    }),
  );
  channels.handle('ollama-ps', () => listOf(runningModels));
  channels.handle('ollama-stop', (_event, model) => done(() => unloadModel(textOf(model))));
  channels.handle('ollama-pull', (event, url, tag) =>
    orFailure(() => pullModel(shared, textOf(url), textOf(tag), reportTo(event))),
  );
  channels.handle('ollama-delete', (_event, model) => done(() => deleteModel(textOf(model))));
}

async function listOf<Model>(read: () => Promise<Model[]>) {
  try {
    return { success: true, models: await read() };
  } catch (error) {
    return { success: false, error: messageOf(error), models: [] };
  }
}
