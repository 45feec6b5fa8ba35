// When the program ends it stops the engines. A start that is under way then must not bring one back.
import type { ChildProcess } from 'node:child_process';

let isClosing = false;
/** A process that starts an engine and ends. */
let lastHelper: ChildProcess | undefined;

export function refuseStarts(): void {
  isClosing = true;
  lastHelper?.kill();
}

export function failWhenClosing(): void {
  if (isClosing) throw new Error('程序正在退出');
}

export function endsWithProgram(helper: ChildProcess): void {
  lastHelper = helper;
}
