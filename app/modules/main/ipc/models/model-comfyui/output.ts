// Request channels: the workflow engine's outputs, and the folders of its LoRA files.
import { messageOf } from '../../../../../common/error-text';
import { installLayout } from '../../../engines/comfyui-layout';
import { listLoras, listOutputs, openBasket, openOutput, saveOutput } from '../../../engines/comfyui-outputs';
import type { ModelShared } from '../../../engines/model-shared';
import { isFolder } from '../../../files/file-kind';
import { done, orFailure } from '../../answer-install';

export function register({ channels, getComfyUIDir, getCustomComfyUIModelsDir }: ModelShared): void {
  const outputDir = () => installLayout(getComfyUIDir()).output;

  channels.handle('get-comfyui-output-dir', () =>
    orFailure(() => ({ success: true as const, dir: outputDir() })),
  );
  channels.handle('list-comfy-outputs', async (_event, opts) => {
    const dir = outputDir();
    if (!isFolder(dir)) return { success: false, dir, files: [] };
    try {
      return { success: true, dir, files: await listOutputs(dir, opts ?? {}) };
    } catch (error) {
      return { success: false, error: messageOf(error), files: [] };
    }
  });
  channels.handle('list-comfy-loras', (_event, basket) => {
    const models = getCustomComfyUIModelsDir();
    return models ? listLoras(models, basket).catch(() => []) : [];
  });
  channels.handle('open-lora-folder', (_event, basket) =>
    done(() => {
      const models = getCustomComfyUIModelsDir();
      if (!models) throw new Error('未配置模型目录');
      return openBasket(models, basket);
    }),
  );
  channels.handle('open-comfyui-output', (_event, opts) => done(() => openOutput(outputDir(), opts ?? {})));
  channels.handle('save-comfyui-image', (_event, imgUrl, filename, targetDir) =>
    orFailure(async () => ({ success: true, path: await saveOutput(String(imgUrl), filename, targetDir) })),
  );
}
