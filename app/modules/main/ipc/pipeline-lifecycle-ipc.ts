// Request channels: clean-up of the programming pipeline.
import type { HandlerDeps } from './deps';

export function register(_deps: HandlerDeps): void {}
