// Request channels of the local AI engines and the model library. They share one record, by which a cancellation finds
// an install or a download that another channel began.
import { createModelShared } from '../engines/model-shared';
import type { ModelDeps } from './deps';
import { setupComfyUI } from './models/model-comfyui';
import { setupEnvDeploy } from './models/model-env-deploy';
import { setupLibrary } from './models/model-library';

export function setupModelIpc(deps: ModelDeps): void {
  const shared = createModelShared(deps);
  setupEnvDeploy(shared);
  setupComfyUI(shared);
  setupLibrary(shared);
}
