// Request channels: floating task windows.
import type { FloatingDeps } from '../deps';

export function register(_deps: FloatingDeps): void {}
