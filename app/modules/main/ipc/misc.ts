// Request channels: direct use of a few desktop facilities by the pages.
import type { OverlayDeps } from '../deps';

export function register(_deps: OverlayDeps): void {}
