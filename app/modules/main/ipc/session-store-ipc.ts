// Request channels: local conversations.
import type { HandlerDeps } from './deps';

export function register(_deps: HandlerDeps): void {}
