// For single tests that need programs, links or rights that Windows hasn't. A file full of them says so in its first
// line: "// Linux only: why".
import { it } from 'vitest';

export const onLinux = it.skipIf(process.platform === 'win32');
