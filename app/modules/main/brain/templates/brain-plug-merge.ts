// Places the brain's plug in the instruction file of a coding agent, and leaves everything around it as it was.
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { attempt } from '../../../../common/attempt';
import { messageOf } from '../../../../common/error-text';
import { overwriteFileSync } from '../../files/replace-file';

export const BEGIN = '<!-- VQR-BRAIN-BEGIN -->';
export const END = '<!-- VQR-BRAIN-END -->';

export interface Merged {
  text: string;
  action: 'created' | 'appended' | 'replaced' | 'appended-after-frontmatter';
}

const blockOf = (body: string) => `${BEGIN}\n${body.trim()}\n${END}`;

/** Where the block begins and where its end marker stands; nothing for a text without one. */
function findBlock(text: string): { begin: number; end: number } | undefined {
  const begin = text.indexOf(BEGIN);
  const end = text.indexOf(END);
  return begin !== -1 && end > begin ? { begin, end } : undefined;
}

export function mergeInto(existing: string | null | undefined, body: string): Merged {
  const text = existing ?? '';
  const old = findBlock(text);
  if (old) {
    const after = text.slice(old.end + END.length);
    return { text: text.slice(0, old.begin) + blockOf(body) + after, action: 'replaced' };
  }
  const isBlank = text.trim() === '';
  const gap = isBlank ? '' : text.endsWith('\n') ? '\n' : '\n\n';
  return { text: `${text}${gap}${blockOf(body)}\n`, action: isBlank ? 'created' : 'appended' };
}

const FRONT_MATTER = /^---\r?\n(?:[^\n]*\n)*?---[^\n]*(?:\n|$)/;

/** Rule files may begin with a front matter, which must stay first. */
export function mergeMdc(existing: string | null | undefined, body: string): Merged {
  const text = existing ?? '';
  const front = text.includes(BEGIN) ? undefined : FRONT_MATTER.exec(text)?.[0];
  if (!front) return mergeInto(text, body);
  const rest = text.slice(front.length);
  const before = front.endsWith('\n') ? '\n' : '\n\n';
  const after = rest.trim() === '' || /^\r?\n/.test(rest) ? '' : '\n\n';
  return { text: front + before + blockOf(body) + after + rest, action: 'appended-after-frontmatter' };
}

export type Written = { ok: true; action: Merged['action'] } | { ok: false; action: 'failed'; error: string };

export function write(file: string, body: string): Written {
  try {
    mkdirSync(dirname(file), { recursive: true });
    const merge = /\.mdc$/i.test(file) ? mergeMdc : mergeInto;
    const { text, action } = existsSync(file) ? merge(readText(file), body) : mergeInto('', body);
    overwriteFileSync(file, text);
    return { ok: true, action };
  } catch (error) {
    return { ok: false, action: 'failed', error: messageOf(error) };
  }
}

/** Fails on a file in another encoding: written back as text, it would lose its characters. */
const readText = (file: string) =>
  new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(readFileSync(file));

export const hasPlug = (file: string): boolean =>
  attempt(() => readFileSync(file, 'utf8').includes(BEGIN), false);

export interface PlugVersion {
  stale: boolean;
  found: string | null;
  current: string;
  reason: 'no-file' | 'no-block' | 'read-error' | 'legacy-v1' | 'outdated' | 'ok';
}

/** Empty when the templates are damaged: no plug counts as stale then. */
const currentVersion = () =>
  attempt(() => (require('./brain-templates') as typeof import('./brain-templates')).PLUG_VERSION, '');

const numberOf = (version: string) => Number(version.replace(/\D/g, ''));

export function checkVersion(file: string): PlugVersion {
  const current = currentVersion();
  const verdict = (reason: PlugVersion['reason'], found: string | null = null): PlugVersion => ({
    stale: reason === 'legacy-v1' || reason === 'outdated',
    found,
    current,
    reason,
  });
  if (!existsSync(file)) return verdict('no-file');
  const text = attempt(() => readFileSync(file, 'utf8'));
  if (text === undefined) return verdict('read-error');
  const block = findBlock(text);
  if (!block) return verdict('no-block');
  const found = /VQR-BRAIN-PLUG\s+(v\d+)/.exec(text.slice(block.begin, block.end))?.[1];
  if (!found) return verdict('legacy-v1');
  return verdict(numberOf(found) < numberOf(current) ? 'outdated' : 'ok', found);
}
