// The project's security events. Each carries the hash of the one before it, so that a later change to any of them
// shows.
import { createHash } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { replaceFileSync } from '../../app/modules/main/files/replace-file';
import { linesOf, parseRecord } from './json-lines';

export interface SecurityEvent {
  kind: string;
  level: 'info' | 'warning';
  detail: string;
  meta?: Record<string, unknown>;
}

const auditFile = (root: string) => join(root, '.vqr', 'security-audit.jsonl');
const hashOf = (event: object) => createHash('sha256').update(JSON.stringify(event)).digest('hex');

/** Replaces the whole log: half a line after a crash would look like a forgery. */
export function append(root: string, event: SecurityEvent) {
  const file = auditFile(root);
  mkdirSync(dirname(file), { recursive: true });
  const lines = linesOf(file);
  const { kind, level, detail, meta } = event;
  const chained = {
    at: new Date().toISOString(),
    kind,
    level,
    detail,
    meta,
    prev: parseRecord(lines.at(-1) ?? '')?.['hash'] ?? '',
  };
  const line = JSON.stringify({ ...chained, hash: hashOf(chained) });
  replaceFileSync(file, `${[...lines, line].join('\n')}\n`);
}

/** Whether the log is as it was written. */
export function verify(root: string): { ok: boolean; total: number; reason: string } {
  const lines = linesOf(auditFile(root));
  let prev: unknown = '';
  for (const [index, line] of lines.entries()) {
    const { hash, ...event } = parseRecord(line) ?? {};
    if (event['prev'] !== prev || hash !== hashOf(event)) {
      return { ok: false, total: lines.length, reason: `第 ${index + 1} 条记录被改动过，或它前面缺了记录` };
    }
    prev = hash;
  }
  return { ok: true, total: lines.length, reason: '' };
}
