// Request channels: the workflow engine's install and removal.
import type { ComfyUICore } from '../../../engines/comfyui-core';
import { installComfyUI } from '../../../engines/comfyui-install';
import { uninstallComfyUI } from '../../../engines/comfyui-uninstall';
import type { ModelShared } from '../../../engines/model-shared';
import { answerInstall, cardOf } from '../../answer-install';

export function register(shared: ModelShared, core: ComfyUICore): void {
  shared.channels.handle('install-comfyui', (event, cardId) =>
    answerInstall(event, tell => installComfyUI(shared, core, cardOf(cardId), tell)),
  );
  shared.channels.handle('uninstall-comfyui', (event, cleanOnly) =>
    answerInstall(event, tell => uninstallComfyUI(shared, Boolean(cleanOnly), tell)),
  );
}
