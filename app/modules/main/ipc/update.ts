// Request channels: update channels that no bridge member calls.
import type { HandlerDeps } from '../deps';

export function register(_deps: HandlerDeps): void {}
