// Request channels: the project brain's cockpit.
import type { HandlerDeps } from './deps';

export function register(_deps: HandlerDeps): void {}
