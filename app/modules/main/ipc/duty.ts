// Request channels: files of the duty agents.
import type { OverlayDeps } from '../deps';

export function register(_deps: OverlayDeps): void {}
