// Request channels: PyTorch for NVIDIA cards.
import { installCudaTorch, uninstallCudaTorch } from '../../../engines/cuda-torch';
import type { ModelShared } from '../../../engines/model-shared';
import { answerInstall, cardOf } from '../../answer-install';

export function register(shared: ModelShared): void {
  shared.channels.handle('install-cuda-torch', (event, cardId) =>
    answerInstall(event, tell => installCudaTorch(shared, cardOf(cardId), tell)),
  );
  shared.channels.handle('uninstall-cuda-torch', (event, cardId) =>
    answerInstall(event, tell => uninstallCudaTorch(shared, cardOf(cardId), tell)),
  );
}
