// The project's log of events: what the cockpit sees happen, and what the brain's tools tell.
import { appendFileSync, createReadStream } from 'node:fs';
import type { TelemetryEvent } from '../../../../channels/cockpit';
import { attempt } from '../../../../common/attempt';
import { isRecord } from '../../../../common/is-record';
import { lineReader } from '../../files/line-reader';
import { knownPaths } from '../kit';

export interface SeenEvent {
  event: 'file_change' | 'commit_pass' | 'voucher_ready' | 'memory_update';
  detail: string;
}

/** Only where the project has a brain already. */
export function logEvents(root: string, events: SeenEvent[]): void {
  if (events.length === 0) return;
  const ts = localTime(new Date());
  const lines = events.map(event => `${JSON.stringify({ ts, tool: 'sentinel', ...event })}\n`);
  attempt(() => appendFileSync(knownPaths().telemetryFile(root), lines.join('')));
}

/** With the offset from UTC: 2026-08-06T09:05:03.120+08:00. */
function localTime(now: Date): string {
  const offset = -now.getTimezoneOffset();
  const two = (value: number) => String(Math.trunc(value)).padStart(2, '0');
  const zone = `${offset < 0 ? '-' : '+'}${two(Math.abs(offset) / 60)}:${two(Math.abs(offset) % 60)}`;
  return new Date(now.getTime() + offset * 60_000).toISOString().replace('Z', zone);
}

const BLOCKING = ['ticket_skip', 'release_denied', 'step_done_denied', 'lock_denied', 'alive_denied'];
/** So frequent that it would crowd out all others. */
const NOISE = 'file_change';
const EVENT_NAME = /"event"\s*:\s*"([^"]+)"/;

/** The latest ones, newest first. The log only ever grows: it is read in pieces. */
export async function telemetryTail(root: string): Promise<Record<'events' | 'blocked', TelemetryEvent[]>> {
  const ordinary = lastOf(20);
  const blocking = lastOf(10);
  const read = lineReader(line => {
    const name = EVENT_NAME.exec(line)?.[1] ?? '';
    if (line && name !== NOISE) (BLOCKING.includes(name) ? blocking : ordinary).add(line);
  });
  try {
    for await (const piece of createReadStream(knownPaths().telemetryFile(root))) read(piece as Buffer);
    read(Buffer.from('\n'));
  } catch {
    // A project without events has no log.
  }
  return { events: ordinary.lines.map(parseEvent), blocked: blocking.lines.map(parseEvent) };
}

function lastOf(count: number) {
  const lines: string[] = [];
  return { lines, add: (line: string) => lines.unshift(line) > count && lines.pop() };
}

function parseEvent(line: string): TelemetryEvent {
  const event: unknown = attempt(() => JSON.parse(line));
  if (isRecord(event)) return event;
  return { ts: '', tool: 'unknown', event: 'corrupt_line', detail: line.slice(0, 60) };
}
