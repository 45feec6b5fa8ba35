// Channels of the workflow engine: a first failure ends the group.
import { makeCore } from '../../engines/comfyui-core';
import type { ModelShared } from '../../engines/model-shared';
import * as engine from './model-comfyui/engine';
import * as output from './model-comfyui/output';
import * as serve from './model-comfyui/serve';

export function setupComfyUI(shared: ModelShared): void {
  const core = makeCore(shared);
  serve.register(shared, core);
  engine.register(shared, core);
  output.register(shared);
}
