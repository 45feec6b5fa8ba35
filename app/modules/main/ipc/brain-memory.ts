// Request channels: the project brain's memory.
import type { HandlerDeps } from './deps';

export function register(_deps: HandlerDeps): void {}
