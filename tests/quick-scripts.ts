// The program's scripts for the simulated desktop are answered at once, without a process for each.
import { vi } from 'vitest';
import * as powershell from '../app/modules/main/gui/powershell';
import { answerScript } from '../standin/desktop/answers';

export function answerScripts(): void {
  for (const road of ['runEncoded', 'runAsCommand'] as const) {
    vi.spyOn(powershell, road).mockImplementation((name, { data }) => answerScript(name, data));
  }
  vi.spyOn(powershell, 'runAsFile').mockImplementation((name, _prefix, { data }) => answerScript(name, data));
  vi.spyOn(powershell, 'askScript').mockImplementation(async (name, _prefix, { data }) =>
    answerScript(name, data),
  );
}
