// Runs the whole program against the stand-ins, in a folder of its own.
import { once } from 'node:events';
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { expect, vi } from 'vitest';
import { processesOf } from '../is-running';
import { enterOwnNetwork } from '../own-network';

// The built one: it copies the folder that it stands in.
const { installCopy } = createRequire(import.meta.url)(
  '../../dist/standin/install-copy.js',
) as typeof import('../../standin/install-copy');

// Elsewhere an engine of this machine could answer, or another program take the port that was free.
export const hasOwnNetwork = enterOwnNetwork();

const PATIENCE = { timeout: 120_000, interval: 50 };

export interface ProgramOptions {
  /** The text of `config.json`. */
  config: string;
  /** Scripts of tests/e2e/faults/ that change the program before it runs. */
  faults?: string[];
  /** Of a program in a home folder of its own. */
  env?: NodeJS.ProcessEnv | ((home: string) => NodeJS.ProcessEnv);
  /** The program installs what it needs. */
  isBare?: boolean;
}

export type Program = Awaited<ReturnType<typeof startProgram>>;

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as { port: number };
  server.close();
  return port;
}

export async function startProgram({ config, faults = [], env = {}, isBare }: ProgramOptions) {
  const { home, launch } = installCopy(config, { isBare });
  const firstPort = await freePort();
  const open = (present = faults) =>
    launch({
      VQR_CDP_PORT: String(firstPort),
      NODE_OPTIONS: ['../own-data-root', '../patience', ...present.map(name => `faults/${name}`)]
        .map(name => `--require ${join(import.meta.dirname, `${name}.cjs`)}`)
        .join(' '),
      ...(typeof env === 'function' ? env(home) : env),
    });
  const program = open();
  let output = '';
  for (const stream of [program.process.stdout, program.process.stderr]) {
    stream?.on('data', (piece: Buffer) => {
      output += piece;
    });
  }
  let tools: Browser | undefined;
  const debuggingPort = () => readFileSync(join(home, 'dist', 'app', 'logs', 'cdp-port.txt'), 'utf8').trim();

  const userData = join(home, 'velquor-desktop');
  const log = () => {
    const logs = join(userData, 'logs');
    const days = readdirSync(logs).filter(name => name.startsWith('desktop_'));
    return days.map(name => readFileSync(join(logs, name), 'utf8')).join('');
  };

  return {
    home,
    userData,
    ended: program.ended,
    log,
    kill: program.signal,
    /** As if this process were gone. */
    abandon: () => (program.process.stdio[3] as Socket).destroy(),
    openAgain: (present?: string[]) => open(present).ended,
    /** Ends the wait of `waits-behind-splash`. */
    goOn: () => writeFileSync(join(home, 'go-on'), ''),

    /** Waits until the log holds this text. */
    async logged(text: string): Promise<void> {
      await vi.waitFor(() => {
        if (!log().includes(text)) throw new Error(`not logged: ${text}\n${log()}\n${output}`);
      }, PATIENCE);
    },

    async printed(text: string): Promise<void> {
      await vi.waitFor(() => expect(output).toContain(text), PATIENCE);
    },

    /** The page whose address holds this text, through the debugging port that developers use. */
    async page(address: string): Promise<Page> {
      return vi.waitFor(async () => {
        // A program that starts itself again does so with another browser, perhaps at another port.
        if (!tools?.isConnected())
          tools = await chromium.connectOverCDP(`http://127.0.0.1:${debuggingPort()}`);
        const pages = tools.contexts().flatMap(context => context.pages());
        const page = pages.find(candidate => candidate.url().includes(address));
        if (!page) throw new Error(`no page at ${address}: ${pages.map(other => other.url())}`);
        page.setDefaultTimeout(PATIENCE.timeout);
        return page;
      }, PATIENCE);
    },

    /** Everything that the program started and that still runs. */
    survivors: () => processesOf(home),

    async remove(): Promise<void> {
      // A process that is just ending may start or write something yet.
      await vi.waitFor(() => {
        for (const { pid } of processesOf(home)) process.kill(pid, 'SIGKILL');
        rmSync(home, { recursive: true, force: true });
      }, PATIENCE);
      await program.ended;
    },
  };
}
