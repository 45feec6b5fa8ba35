// Request channels: the project brain's git console.
import type { HandlerDeps } from './deps';

export function register(_deps: HandlerDeps): void {}
