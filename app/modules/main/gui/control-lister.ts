// Lists controls by a script that starts anew for each listing: for whatever the resident one doesn't answer.
import type { ChildProcess } from 'node:child_process';
import { attempt } from '../../../common/attempt';
import { psLiteral } from '../processes/pwsh-resolver';
import { failureOf, runChild } from '../processes/run-child';
import { MANY_THREADS, toolScript } from './native-host';
import { encodedCommand, plainErrors } from './powershell';

export interface ControlRequest {
  /** The handle of the one window that is meant; empty for all of the title. */
  hwnd: string;
  /** A part of the title; empty for all windows. */
  windowTitle: string;
  /** Empty for all types. */
  controlType: string;
  maxCount: number;
  includeFull: boolean;
}

export interface ControlListing {
  /** Missing when the script printed no list. */
  controls?: unknown[];
  diagnosis?: string;
  /** What it printed instead. */
  raw?: string;
}

const LIMITS = { timeoutMs: 150_000, maxBytes: 8 * 1024 * 1024, stopWhenFull: true, utf8: true };

export async function listControls(
  { hwnd, windowTitle, controlType, maxCount, includeFull }: ControlRequest,
  onStart?: (child: ChildProcess) => void,
): Promise<ControlListing> {
  const skippedProcesses = '';
  const texts = [windowTitle, controlType, `${maxCount}`, skippedProcesses, includeFull ? '1' : '0'];
  if (hwnd) texts.push(hwnd);
  const command = `& ${[toolScript('rpa_uia_list.ps1'), ...texts].map(psLiteral).join(' ')}`;
  const run = await runChild('powershell', ['-NoProfile', MANY_THREADS, ...encodedCommand(command)], {
    ...LIMITS,
    onStart,
  });

  const lines = run.stdout.trim().split(/\r?\n/);
  const marked = (marker: string) =>
    lines
      .findLast(line => line.startsWith(marker))
      ?.slice(marker.length)
      .trimStart();
  const error = marked('__ERROR__:');
  const failure = failureOf(run);
  if (failure) throw new Error(`枚举控件失败: ${error ?? (plainErrors(run.stderr) || failure)}`);
  if (error !== undefined) throw new Error(error);

  const diagnosis = marked('__DIAG__:');
  const last = lines.at(-1)!;
  return { ...(diagnosis && { diagnosis }), ...(last && listOf(last)) };
}

function listOf(line: string): ControlListing {
  const value = attempt<unknown>(() => JSON.parse(line));
  if (value === undefined) return { raw: line };
  return { controls: Array.isArray(value) ? value : [] };
}
