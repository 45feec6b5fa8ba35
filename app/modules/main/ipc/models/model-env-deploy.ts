// What the engines need of the machine: a first failure ends the group.
import type { ModelShared } from '../../engines/model-shared';
import * as check from './model-env-deploy/check';
import * as ollama from './model-env-deploy/ollama';
import * as systemTool from './model-env-deploy/system-tool';
import * as torch from './model-env-deploy/torch';

export function setupEnvDeploy(shared: ModelShared): void {
  torch.register(shared);
  systemTool.register(shared);
  check.register(shared);
  ollama.register(shared);
}
