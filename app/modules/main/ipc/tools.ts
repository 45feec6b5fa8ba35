// Request channels: tool runs.
import type { HandlerDeps } from '../deps';

export function register(_deps: HandlerDeps): void {}
