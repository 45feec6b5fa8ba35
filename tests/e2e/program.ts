// Runs the whole program against the stand-ins, in a folder of its own.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { vi } from 'vitest';

const root = join(import.meta.dirname, '..', '..');
const PATIENCE = { timeout: 60_000, interval: 50 };

export interface ProgramOptions {
  /** The text of `config.json`. */
  config: string;
  /** Scripts of tests/e2e/faults/ that change the program before it runs. */
  faults?: string[];
  env?: NodeJS.ProcessEnv;
}

export type Program = Awaited<ReturnType<typeof startProgram>>;

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as { port: number };
  server.close();
  return port;
}

/** A copy of the built program: each run is configured for itself. */
function install(config: string): string {
  const home = mkdtempSync(join(tmpdir(), 'program-'));
  cpSync(join(root, 'dist'), join(home, 'dist'), { recursive: true });
  symlinkSync(join(root, 'node_modules'), join(home, 'node_modules'));
  writeFileSync(join(home, 'dist', 'app', 'config.json'), config);
  // Stands for the portable Node.js, which would fetch a browser from the network.
  const node = join(home, 'VQR', 'deps', 'node');
  mkdirSync(node, { recursive: true });
  writeFileSync(join(node, 'node.exe'), '#!/bin/sh\n', { mode: 0o755 });
  return home;
}

export async function startProgram({ config, faults = [], env = {} }: ProgramOptions) {
  const home = install(config);
  const debuggingPort = await freePort();
  const preloaded = [
    join(home, 'dist', 'standin', 'register.js'),
    ...faults.map(name => join(import.meta.dirname, 'faults', `${name}.cjs`)),
  ];
  const open = () =>
    spawn(
      process.execPath,
      [...preloaded.flatMap(file => ['-r', file]), join(home, 'dist', 'app', 'main.js')],
      {
        cwd: home,
        env: {
          ...process.env,
          HOME: home,
          APPDATA: home,
          XDG_CONFIG_HOME: home,
          PATH: join(home, 'dist', 'standin', 'bin') + delimiter + process.env['PATH'],
          VQR_CDP_PORT: String(debuggingPort),
          ...env,
        },
        stdio: ['ignore', 'pipe', 'pipe'],
      },
    );
  const program = open();
  let output = '';
  for (const stream of [program.stdout, program.stderr]) {
    stream.on('data', (piece: Buffer) => {
      output += piece;
    });
  }
  /** After the last process that the program has left its output to. */
  const ended = once(program, 'close').then(([code]) => code as number | null);
  let tools: Browser | undefined;

  const userData = join(home, 'velquor-desktop');
  const log = () => {
    const logs = join(userData, 'logs');
    const days = readdirSync(logs).filter(name => name.startsWith('desktop_'));
    return days.map(name => readFileSync(join(logs, name), 'utf8')).join('');
  };

  return {
    home,
    userData,
    pid: program.pid as number,
    ended,
    log,
    output: () => output,
    kill: (signal: NodeJS.Signals) => program.kill(signal),
    openAgain: async () => {
      const [code] = await once(open(), 'close');
      return code as number | null;
    },

    /** Waits until the log holds this text. */
    async logged(text: string): Promise<void> {
      await vi.waitFor(() => {
        if (!log().includes(text)) throw new Error(`not logged: ${text}\n${log()}\n${output}`);
      }, PATIENCE);
    },

    /** The page whose address holds this text, through the debugging port that developers use. */
    async page(address: string): Promise<Page> {
      return vi.waitFor(async () => {
        tools ??= await chromium.connectOverCDP(`http://127.0.0.1:${debuggingPort}`);
        const pages = tools.contexts().flatMap(context => context.pages());
        const page = pages.find(candidate => candidate.url().includes(address));
        if (!page) throw new Error(`no page at ${address}: ${pages.map(other => other.url())}`);
        return page;
      }, PATIENCE);
    },

    /** Everything that the program started and that still runs. */
    survivors: () => processesOf(home),

    async remove(): Promise<void> {
      for (const { pid } of processesOf(home)) process.kill(pid, 'SIGKILL');
      await ended;
      rmSync(home, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/** The processes that carry this home folder in their environment. */
function processesOf(home: string): { pid: number; command: string }[] {
  return readdirSync('/proc').flatMap(name => {
    try {
      const environment = readFileSync(`/proc/${name}/environ`, 'utf8').split('\0');
      if (!environment.includes(`HOME=${home}`)) return [];
      return [
        { pid: Number(name), command: readFileSync(`/proc/${name}/cmdline`, 'utf8').replaceAll('\0', ' ') },
      ];
    } catch {
      return [];
    }
  });
}
