// The rules that grew out of the day's work.
import { existsSync, readFileSync } from 'node:fs';
import type { Growth } from '../../../../channels/cockpit';
import { chinaDate } from '../../../../common/china-date';
import { changeLog } from './day-files';

/** As the day's change log tells them. */
export function growthSummary(root: string): Growth {
  const date = chinaDate();
  try {
    const file = changeLog(root, date);
    const items = existsSync(file) ? growthIn(readFileSync(file, 'utf8')) : [];
    const byTo: Growth['byTo'] = {};
    for (const { to } of items) byTo[to] = (byTo[to] ?? 0) + 1;
    return { ok: true, date, total: items.length, byTo, items: items.slice(-20) };
  } catch {
    return { ok: true, date: '', total: 0, byTo: {}, items: [] };
  }
}

/** A row of the table: the experience, and in bold where it went. */
const GROWTH_ROW = /^\|(.+?)\|\s*\*\*\s*(闸门|记忆|预案|观察池|纪律|其他)\s*\*\*\s*\|/;

const GROWTH_HEADING = /^###\s*规则生长\s*$/;

function growthIn(text: string): Growth['items'] {
  let isGrowth = false;
  return text.split(/\r?\n/).flatMap(line => {
    if (GROWTH_HEADING.test(line)) isGrowth = true;
    else if (/^#{2,3}(?:\s|$)/.test(line)) isGrowth = false;
    const [, experience = '', to = ''] = (isGrowth && GROWTH_ROW.exec(line)) || [];
    const exp = experience.replaceAll('**', '').trim();
    return /^(?::?-+|经验)?$/.test(exp) ? [] : [{ exp: exp.slice(0, 80), to }];
  });
}
