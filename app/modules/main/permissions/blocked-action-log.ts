// The user's own record of what the agent was stopped from doing. It stays on the machine: command lines and paths
// are private.
import { mkdirSync, readFileSync, statSync } from 'node:fs';
import { appendFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { replaceFileSync } from '../files/replace-file';

const MAX_BYTES = 2 * 1024 * 1024;

export interface BlockedAction {
  tool?: string;
  reason?: string;
  command?: string;
  path?: string;
  /** What the user was told. */
  forUser?: string;
}

const oneLine = (text: string, limit: number) => text.replace(/\s+/g, ' ').slice(0, limit);

function lineOf({ tool, reason, command, path, forUser }: BlockedAction): string {
  const parts = [
    `[${new Date().toISOString()}] 拦截`,
    `工具=${tool || '?'}`,
    `原因=${oneLine(reason ?? '', 300)}`,
    `内容=${oneLine(command || path || '', 500)}`,
  ];
  if (forUser) parts.push(`给用户说=${oneLine(forUser, 600)}`);
  return `${parts.join(' | ')}\n`;
}

/** Keeps the later half of a log that has grown too long. */
function shorten(file: string): void {
  try {
    if (statSync(file).size <= MAX_BYTES) return;
    const text = readFileSync(file, 'utf8');
    replaceFileSync(file, text.slice(Math.floor(text.length / 2)));
  } catch {
    // Too long a log is better than none.
  }
}

async function write(folder: string, line: string): Promise<void> {
  const file = join(folder, '拦截留痕.log');
  mkdirSync(folder, { recursive: true });
  shorten(file);
  await appendFile(file, line);
}

let lastWritten = Promise.resolve();

/** Never fails and never waits for the line to reach the disk: the decision that it records stands either way. */
export function _logBlockedAction(action: BlockedAction): void {
  try {
    const folder = join(homedir(), '.vqr');
    const line = lineOf(action);
    // One after the other, or they would run into each other.
    lastWritten = lastWritten.then(() => write(folder, line)).catch(() => {});
  } catch {
    // Without a home folder there is no record.
  }
}
