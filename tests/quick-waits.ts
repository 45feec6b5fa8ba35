// For tests of what waits between two looks: its short pauses pass at once, while its time limits suit a busy machine, too.
import { vi } from 'vitest';

const SHORT_MS = 1500;
const PATIENCE = 10;
const { setTimeout: start } = globalThis;

export function passShortWaits(): void {
  const pass = (action: () => void, ms = 0, ...values: []) =>
    start(action, ms > SHORT_MS ? ms * PATIENCE : ms / 50, ...values);
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(pass as typeof setTimeout);
}
