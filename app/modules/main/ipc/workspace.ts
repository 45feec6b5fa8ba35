// Request channels: workspace folder, video pickers and the workspace browser view.
import type { HandlerDeps } from './deps';

export function register(_deps: HandlerDeps): void {}
