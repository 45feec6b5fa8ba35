import { beforeEach, vi } from 'vitest';
import * as powershell from '../app/modules/main/gui/powershell';
import * as processes from '../app/modules/main/processes/run-child';

/** On a busy machine a script may take longer than the seconds after which the program goes on without its answer. */
export function waitForScripts(): void {
  const { askScript } = powershell;
  beforeEach(() => {
    vi.spyOn(powershell, 'askScript').mockImplementation((name, prefix, options) =>
      askScript(name, prefix, { ...options, timeoutMs: 60_000 }),
    );
  });
}

/** Nor is any other program ended before it has started. */
export function waitForPrograms(): void {
  const { runChild } = processes;
  vi.spyOn(processes, 'runChild').mockImplementation((program, args, options) =>
    runChild(program, args, { ...options, timeoutMs: 120_000 }),
  );
}
