// Whether the machine has a runtime already, be it the program's own copy or the user's.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { runChild } from '../processes/run-child';
import type { BaseDep } from './base-deps';
import { isMarkedInstalled } from './success-marker';

const SEARCH_MS = 5000;
const ANSWER_MS = 10_000;
const REGISTRY_MS = 8000;

/** Programs that have another name where they are installed for good. */
const _PATH_NAME_MAP: Record<string, string> = { '7zr.exe': '7z.exe' };

const _KNOWN_DIRS: Record<string, string[]> = {
  '7z': ['C:\\Program Files\\7-Zip\\7z.exe', 'C:\\Program Files (x86)\\7-Zip\\7z.exe'],
  git: ['C:\\Program Files\\Git\\bin\\git.exe', 'C:\\Program Files (x86)\\Git\\bin\\git.exe'],
  ffmpeg: [
    `${process.env['LOCALAPPDATA'] ?? ''}\\Microsoft\\WinGet\\Links\\ffmpeg.exe`,
    'C:\\Program Files\\ffmpeg\\bin\\ffmpeg.exe',
  ],
};

/** These are often there by name only. */
const MUST_ANSWER = ['python', 'node'];

export async function isInstalled({ id, probe }: BaseDep, depsDir: string): Promise<boolean> {
  if (isMarkedInstalled(depsDir, id)) return true;
  if (!probe) return vcredistInstalled();
  return existsSync(join(depsDir, ...probe)) || (await isOnMachine(id, probe.at(-1)!));
}

async function isOnMachine(id: string, program: string): Promise<boolean> {
  const name = _PATH_NAME_MAP[program] ?? program;
  const { code, stdout } = await runChild('where', [name], { timeoutMs: SEARCH_MS });
  const hits = code === 0 ? stdout.split(/\r?\n/).filter(line => line.trim()) : [];
  for (const hit of hits) {
    // There the Store keeps programs that do nothing but open the Store.
    if (/windowsapps/i.test(hit)) continue;
    if (!MUST_ANSWER.includes(id) || (await tellsVersion(hit.trim()))) return true;
  }
  return (_KNOWN_DIRS[id] ?? []).some(existsSync);
}

async function tellsVersion(program: string): Promise<boolean> {
  const { code, stdout, stderr } = await runChild(program, ['--version'], { timeoutMs: ANSWER_MS });
  return code === 0 && (stdout + stderr).trim() !== '';
}

export async function vcredistInstalled(): Promise<boolean> {
  const script =
    "(Get-ItemProperty 'HKLM:\\SOFTWARE\\Microsoft\\VisualStudio\\14.0\\VC\\Runtimes\\x64' " +
    '-ErrorAction SilentlyContinue).Installed';
  const { code, stdout } = await runChild('powershell', ['-NoProfile', '-Command', script], {
    timeoutMs: REGISTRY_MS,
  });
  return code === 0 && stdout.trim() === '1';
}
