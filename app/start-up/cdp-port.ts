// Picks a free port for Chromium's developer tools, before Chromium starts. On Windows a port can stay in the
// list of listeners long after its process has ended, so a fixed port would leave the next start without one.
import { spawnSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../common/error-text';
import { programDir } from '../program';

const DEFAULT_PORT = 9222;
const MAX_TRIES = 20;

export interface PickOptions {
  base?: unknown;
  /** Folder of `cdp-port.txt`, in which outside tools look the port up. */
  stampDir?: string;
}

function positiveInteger(value: unknown): number | undefined {
  const number = Number.parseInt(String(value), 10);
  return number > 0 ? number : undefined;
}

export function pickPortSync({ base, stampDir = join(programDir, 'logs') }: PickOptions = {}): number {
  const start = positiveInteger(base) ?? positiveInteger(process.env['VQR_CDP_PORT']) ?? DEFAULT_PORT;
  const candidates = Array.from({ length: MAX_TRIES }, (_, index) => start + index);
  const busy = _busyPorts(candidates);
  const chosen = candidates.find(port => !busy.has(port)) ?? start;
  try {
    mkdirSync(stampDir, { recursive: true });
    writeFileSync(join(stampDir, 'cdp-port.txt'), `${chosen}\n`);
  } catch {
    // Whoever wants to attach then reads the console line.
  }
  if (chosen === start) console.log(`[CDP] 使用端口 ${chosen}`);
  else console.log(`[CDP] 端口 ${start} 起的前若干端口被占（Windows 僵尸端口），自动改用 ${chosen}`);
  return chosen;
}

/** One look at the system's listeners for all ports: a port counts as busy even when its process is long gone. */
export function _busyPorts(ports: number[]): Set<number> {
  if (ports.length === 0) return new Set();
  const script =
    `$wanted = ${ports.join(',')}; ` +
    '[Net.NetworkInformation.IPGlobalProperties]::GetIPGlobalProperties().GetActiveTcpListeners() | ' +
    'ForEach-Object { $_.Port } | Where-Object { $wanted -contains $_ } | Sort-Object -Unique';
  const query = spawnSync('powershell', ['-NoProfile', '-NonInteractive', '-Command', script], {
    encoding: 'utf8',
    timeout: 4000,
    windowsHide: true,
  });
  if (query.status === 0) return new Set(query.stdout.split(/\s+/).filter(Boolean).map(Number));
  const reason = query.error ? messageOf(query.error) : query.stderr.trim() || `exit code ${query.status}`;
  console.warn('[CDP] 端口探测失败，退回逐端口 TCP 探测:', reason);
  return new Set(ports.filter(_tcpBusy));
}

const CONNECT = `
  const socket = require('node:net').connect({ host: '127.0.0.1', port: Number(process.argv[1]), timeout: 300 });
  socket.on('connect', () => process.exit(0)).on('error', () => process.exit(1)).on('timeout', () => process.exit(1));
`;

/** A connection can't be awaited synchronously, so a short process of its own tries it. */
export function _tcpBusy(port: number): boolean {
  const { status } = spawnSync(process.execPath, ['-e', CONNECT, String(port)], {
    env: { ...process.env, ELECTRON_RUN_AS_NODE: '1' },
    stdio: 'ignore',
    timeout: 1200,
    windowsHide: true,
  });
  return status === 0;
}
