// Request channels: the key-value store and local disk use.
import type { HandlerDeps } from '../deps';

export function register(_deps: HandlerDeps): void {}
