// The clue store: points worth following up, noted by the agent in one Markdown file that users can read and edit.
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Clue } from '../../../channels/media';
import { attempt } from '../../../common/attempt';
import { isRecord } from '../../../common/is-record';
import { localDate, localStamp } from '../../../common/logger';
import { sniffDecode } from '../files/decode-out';
import { makeFolder } from '../files/make-folder';
import { replaceFileSync } from '../files/replace-file';
import { getClueFile } from './rpa-paths';

const HEADING = '# 线索\n\n';
/** Of files that aren't begun by a clue of the agent. */
const SERVICE_HEADING = '# 微信客服线索\n\n';
export const NO_CATEGORY = '未分类';

const START = /^<!--CLUE category="(.*?)" time="(.*?)"(?: contact="(.*?)")?-->\n/gm;
const END = '<!--ENDCLUE-->';
const TITLE = /^#+[^\S\n].*/;

const _escClueAttr = (value: string) => value.replace(/[\\"]/g, '\\$&');
const unescapeAttribute = (value = '') => value.replace(/\\([\\"])/g, '$1');
const inOneLine = (text: string) => text.replace(/[\r\n\u2028\u2029]+/g, ' ');

/** A line break in the short texts or an end marker in the content, which may be a stranger's, would hide the clue. */
export function clueMdEntry(category: string, content: string, time: string, contact = ''): string {
  const [kind = '', when = '', who = ''] = [category, time, contact].map(inOneLine);
  const attribute = (name: string, value: string) => ` ${name}="${_escClueAttr(value)}"`;
  const attributes =
    attribute('category', kind) + attribute('time', when) + (who && attribute('contact', who));
  return `<!--CLUE${attributes}-->
### ${kind}${who && ` · ${who}`} · ${when}

${content.replace(/^(?=<!--ENDCLUE-->)/gm, ' ')}

${END}

`;
}

/** Whatever stands between the clues is the user's own. */
export function parseClueMd(text: string): Clue[] {
  const clues: Clue[] = [];
  const start = new RegExp(START);
  for (let found = start.exec(text); found; found = start.exec(text)) {
    const end = text.indexOf(`\n${END}`, start.lastIndex);
    if (end < 0) break;
    const [category = '', created_at = '', contact = ''] = found.slice(1).map(unescapeAttribute);
    const content = text.slice(start.lastIndex, end).replace(TITLE, '').trim();
    clues.push({ category, created_at, contact, content });
    start.lastIndex = end;
  }
  return clues;
}

/** People edit the file with programs that may choose another encoding. */
const readText = (file: string) => sniffDecode(readFileSync(file)).text;

function write(file: string, text: string): void {
  makeFolder(dirname(file));
  replaceFileSync(file, text);
}

/** The clue file as it should be read: once, clues of an earlier version are taken over into it. */
function openClueFile(): string {
  const file = getClueFile();
  const older = join(dirname(file), 'clues.json');
  if (existsSync(file) || !existsSync(older)) return file;
  const clues: unknown = attempt(() => JSON.parse(readText(older)));
  if (!Array.isArray(clues) || clues.length === 0) return file;
  const entries = clues.map(clue => {
    const { category, content, created_at } = isRecord(clue) ? clue : {};
    return clueMdEntry(String(category || NO_CATEGORY), String(content ?? ''), String(created_at ?? ''));
  });
  write(file, SERVICE_HEADING + entries.join(''));
  attempt(() => rmSync(older));
  return file;
}

export function listClues(): Clue[] {
  const file = openClueFile();
  return existsSync(file) ? parseClueMd(readText(file)) : [];
}

export function clearClues(): void {
  const file = getClueFile();
  if (existsSync(file)) write(file, SERVICE_HEADING);
}

/** Answers the file that the clue was added to. */
export function addClue(category: string, content: string, contact: string): string {
  const file = openClueFile();
  const text = existsSync(file) ? readText(file) : '';
  const before = text.trim() ? text.replace(/(?<!\n)$/, '\n') : HEADING;
  const now = new Date();
  const time = `${localDate('-', now)} ${localStamp(now).slice(-8)}`;
  write(file, before + clueMdEntry(category, content, time, contact));
  return file;
}
