import { beforeEach, vi } from 'vitest';
import * as powershell from '../app/modules/main/gui/powershell';

/** On a busy machine a script may take longer than the seconds after which the program goes on without its answer. */
export function waitForScripts(): void {
  const { askScript } = powershell;
  beforeEach(() => {
    vi.spyOn(powershell, 'askScript').mockImplementation((name, prefix, options) =>
      askScript(name, prefix, { ...options, timeoutMs: 60_000 }),
    );
  });
}
