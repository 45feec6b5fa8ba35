// The npm of the portable Node.js: where it lies, and an environment in which no setting of the user's own npm stops it.
// And the packages that the program itself needs of it.
import { existsSync, mkdirSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { app } from 'electron';
import { attempt } from '../../../common/attempt';
import { takeTurn } from '../../../common/take-turn';
import { programDir } from '../../../program';
import { NPM_MIRROR } from '../../../settings';
import { getDepsBase } from '../data/vqr-root';
import { resolveCmd } from '../processes/env-path-guard';
import { NPM_DEPS } from '../processes/env-py';
import { type ChildRun, type RunOptions, runChild } from '../processes/run-child';
import { proxiedEnvironment } from './system-proxy';

const SETTINGS = ['cache', 'prefix', 'userconfig', 'tmp'].map(name => `npm_config_${name}`);

/** To be handed whole to the child. The user's own npm runs in the unchanged environment instead. */
export function npmEnvFor(depsDir?: string): NodeJS.ProcessEnv {
  if (!depsDir) return process.env;
  const [cache, temporary] = [join(depsDir, 'npm-cache'), join(depsDir, 'npm-tmp')];
  for (const folder of [cache, temporary]) attempt(() => mkdirSync(folder, { recursive: true }));
  const env = { ...process.env };
  // npm takes an empty value for an empty path, and Windows may have the names in either case.
  for (const name of SETTINGS) {
    delete env[name];
    delete env[name.toUpperCase()];
  }
  return {
    ...env,
    npm_config_cache: cache,
    // A user's own `.npmrc` may name a folder where the program would not find what was installed.
    npm_config_prefix: join(depsDir, 'node'),
    npm_config_tmp: temporary,
    npm_config_update_notifier: 'false',
    npm_config_fund: 'false',
    npm_config_audit: 'false',
  };
}

export interface PortableNpm {
  node: string;
  script: string;
}

/** None while one of its two files is missing. */
export function findPortableNpm(depsDir: string): PortableNpm | undefined {
  const node = join(depsDir, 'node', 'node.exe');
  const script = join(depsDir, 'node', 'node_modules', 'npm', 'bin', 'npm-cli.js');
  return existsSync(node) && existsSync(script) ? { node, script } : undefined;
}

/** What npm says of a failure, without the warnings around it. */
export const npmErrorsIn = (output: string): string =>
  output
    .split(/\r?\n/)
    .filter(line => /^npm (?:error|ERR!)/.test(line))
    .join('\n');

/** The folder with the program's package manifest and its `node_modules`: a build lies two folders below. */
export const getProgramRoot = () => (app.isPackaged ? programDir : join(programDir, '..', '..'));

/** Before its last try, npm would wait for a minute: so long each start without a network would stand still. */
const SHORT_WAITS = { npm_config_fetch_retry_mintimeout: '1000', npm_config_fetch_retry_maxtimeout: '5000' };

/** Whether there is a way to start any npm. */
export const canRunNpm = () => findPortableNpm(getDepsBase()) !== undefined || resolveCmd() !== '';

/**
 * Without the portable npm, the user's own does it, found by the system's command interpreter. Two that change the same
 * folder would leave broken packages there: the second waits.
 */
export const runNpm = (args: readonly string[], options: RunOptions): Promise<ChildRun> =>
  takeTurn(`npm in ${options.cwd}`, async () => {
    const portable = findPortableNpm(getDepsBase());
    const own = await proxiedEnvironment(NPM_MIRROR, portable && npmEnvFor(getDepsBase()));
    const env = { ...own, ...SHORT_WAITS };
    return portable
      ? runChild(portable.node, [portable.script, ...args], { ...options, env })
      : runChild(`npm ${args.join(' ')}`, [], { ...options, env, shell: true });
  });

/** Those of the program's packages that it can't load. What it has loaded before is remembered after a removal. */
export function missingNpmDeps(): string[] {
  const { resolve } = createRequire(__filename);
  return NPM_DEPS.filter(name => !attempt(() => existsSync(resolve(name))));
}
