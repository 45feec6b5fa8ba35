// Request channels: private agents kept on this machine.
import type { HandlerDeps } from './deps';

export function register(_deps: HandlerDeps): void {}
