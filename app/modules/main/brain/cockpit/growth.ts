// The rules that grew out of the day's work.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { chinaDate } from '../../../../common/china-date';

export interface Growth {
  ok: boolean;
  date: string;
  total: number;
  /** By where the experience went. */
  byTo: Record<string, number>;
  items: { exp: string; to: string }[];
}

/** As the day's change log tells them. */
export function growthSummary(root: string): Growth {
  const date = chinaDate();
  try {
    const file = join(root, '开发文档', '01-变更日志', `变更日志-${date}.md`);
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

function growthIn(text: string): Growth['items'] {
  let isGrowth = false;
  return text.split(/\r?\n/).flatMap(line => {
    if (/^#{2,3}(?:\s|$)|^###\s*规则生长\s*$/.test(line)) isGrowth = /^###\s*规则生长\s*$/.test(line);
    const [, experience = '', to = ''] = (isGrowth && GROWTH_ROW.exec(line)) || [];
    const exp = experience.replaceAll('**', '').trim();
    return /^(?::?-+|经验)?$/.test(exp) ? [] : [{ exp: exp.slice(0, 80), to }];
  });
}
