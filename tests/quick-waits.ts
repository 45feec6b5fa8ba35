// For tests of what waits between two looks: its short pauses pass at once, while time limits stay as they are.
import { vi } from 'vitest';

const SHORT_MS = 1500;

export function passShortWaits(): void {
  const { setTimeout: start } = globalThis;
  const pass = (action: () => void, ms = 0, ...values: []) =>
    start(action, ms > SHORT_MS ? ms : ms / 50, ...values);
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(pass as typeof setTimeout);
}
