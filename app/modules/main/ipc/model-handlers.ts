// Request channels of the local AI engines and the model library.
import type { ModelDeps } from './deps';

export function setupModelIpc(_deps: ModelDeps): void {}
