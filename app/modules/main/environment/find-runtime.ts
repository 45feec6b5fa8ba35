// Whether the machine has a runtime already, be it the program's own copy or the user's.
import { existsSync } from 'node:fs';
import { delimiter, dirname, join, relative } from 'node:path';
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

export async function isInstalled(dep: BaseDep, depsDir: string): Promise<boolean> {
  const hasOwn = dep.probe !== undefined && existsSync(join(depsDir, ...dep.probe));
  return isMarkedInstalled(depsDir, dep.id) || hasOwn || isUsable(dep, depsDir);
}

/** Looks at the runtime itself, whatever an earlier install has noted. The program's own copy is taken before others. */
export async function isUsable({ id, probe, versionSwitch }: BaseDep, depsDir: string): Promise<boolean> {
  if (!probe) return vcredistInstalled();
  const own = join(depsDir, ...probe);
  if (!existsSync(own)) return isOnMachine(id, probe.at(-1)!);
  return (await runChild(own, versionSwitch ? [versionSwitch] : [], { timeoutMs: ANSWER_MS })).code === 0;
}

async function isOnMachine(id: string, program: string): Promise<boolean> {
  const name = _PATH_NAME_MAP[program] ?? program;
  const { code, stdout } = await runChild('where', [name], { timeoutMs: SEARCH_MS });
  const lines = stdout.split(/\r?\n/).map(line => line.trim());
  const hits = code === 0 ? lines.filter(Boolean) : [];
  const found = (await firstUsable(id, hits)) ?? _KNOWN_DIRS[id]?.find(existsSync);
  if (found && found !== hits[0]) putOnPath(dirname(found), hits[0]);
  return found !== undefined;
}

async function firstUsable(id: string, hits: string[]): Promise<string | undefined> {
  for (const hit of hits) {
    // There the Store keeps programs that do nothing but open the Store.
    if (/windowsapps/i.test(hit)) continue;
    if (!MUST_ANSWER.includes(id) || (await tellsVersion(hit))) return hit;
  }
  return undefined;
}

/** Runtimes are started by their name: what would be found first and is no use comes behind this folder. */
function putOnPath(folder: string, useless?: string): void {
  const entries = (process.env['PATH'] ?? '').split(delimiter).filter(Boolean);
  const place = useless
    ? entries.findIndex(entry => relative(entry, dirname(useless)) === '')
    : entries.length;
  entries.splice(Math.max(0, place), 0, folder);
  process.env['PATH'] = entries.join(delimiter);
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
