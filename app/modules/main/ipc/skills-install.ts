// Request channels: the local skill store.
import type { HandlerDeps } from './deps';

export function register(_deps: HandlerDeps): void {}
