// Request channels: the main window and the shell.
import type { HandlerDeps } from '../deps';

export function register(_deps: HandlerDeps): void {}
