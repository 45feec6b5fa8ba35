// Linux only: its certificates are made with openssl.
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { globalAgent } from 'node:https';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, it, vi } from 'vitest';
import { getDepsDir } from '../../../../app/modules/main/environment/deps-selfheal';
import {
  installHyperframes,
  isHyperframesReady,
  uninstallHyperframes,
} from '../../../../app/modules/main/environment/hyperframes-setup';
import { npmEnvFor } from '../../../../app/modules/main/environment/npm-env';
import { makeCertificate, serveFiles } from '../../../file-server';
import { makeRuntimes } from '../../../portable-runtimes';
import { putPrograms } from '../../../programs';

/**
 * Kept before `putPrograms` puts its own npm in front; one test below needs the real one.
 */
const usualPath = process.env['PATH'];
const certificate = makeCertificate();
// Lets downloads over HTTPS in this process accept the certificate made above.
globalAgent.options.ca = certificate.cert;
const server = await serveFiles(makeRuntimes().files, certificate);
afterAll(() => server.close());
const settings = createRequire(import.meta.url)('../../../../dist/app/settings.js');
// Changes the exports that `require` keeps, so code that reads the address later from the same
// module gets the local server.
settings.HF_COS = `${server.url}/chrome-headless-shell-1228.zip`;

/** What the mirror has doesn't run. */
const NPM = `
const { mkdirSync, writeFileSync } = require('node:fs');
const { join } = require('node:path');
const node = join(__dirname, '..', '..', '..');
const tool = join(node, 'node_modules', 'hyperframes');
const isMirror = process.argv.includes('--registry=${settings.NPM_MIRROR}');
mkdirSync(tool, { recursive: true });
writeFileSync(join(tool, 'package.json'), '{"bin": {"hyperframes": "cli.js"}}');
writeFileSync(join(tool, 'cli.js'), isMirror ? 'process.exit(1)' : '');
writeFileSync(join(node, 'hyperframes.cmd'), '#!/bin/sh\\nexit 1', { mode: 0o755 });
writeFileSync(join(node, 'environment'), JSON.stringify(process.env));
`;

let home: string;
let node: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'hyperframes-'));
  vi.stubEnv('APPDATA', home);
  vi.stubEnv('ComSpec', '/bin/sh');
  // This npm from PATH installs nothing. It notes its prefix and arguments in a file, which shows
  // what was asked of it and for which folder.
  putPrograms({ npm: `echo "$npm_config_prefix: $@" >> '${home}/npm'; echo 'npm warn old' >&2` });
  node = join(getDepsDir(), 'node');
  mkdirSync(join(node, 'node_modules', 'npm', 'bin'), { recursive: true });
  // Hands its arguments to the real Node from PATH, so the scripts below do run.
  writeFileSync(join(node, 'node.exe'), '#!/bin/sh\nexec node "$@"', { mode: 0o755 });
  // Three levels above bin lies the portable Node folder, where the script puts the tool. Asked
  // for the mirror, it writes a cli.js that exits with 1, otherwise an empty one that succeeds. It
  // also saves its environment for the test to read.
  writeFileSync(join(node, 'node_modules', 'npm', 'bin', 'npm-cli.js'), NPM);
});

it('turns to the official registry when the mirror’s package doesn’t run, and fetches the browser', async () => {
  // Both settings stand for a user's own npm configuration; further down, the first has to be gone
  // and the second replaced.
  vi.stubEnv('NPM_CONFIG_USERCONFIG', '/missing');
  vi.stubEnv('npm_config_cache', '/elsewhere');
  const said: string[] = [];
  const result = await installHyperframes({ onMsg: text => said.push(text) });
  expect(result).toEqual({ success: true, error: '', installDir: '便携 Node（%APPDATA%\\VQR\\deps\\node）' });
  expect(said).toContain('[重试] hyperframes 装好但跑不起来（镜像包可能残缺），自动卸载并切官方源重装...');
  // A single line: the npm from PATH was used to uninstall only, with the portable folder as its
  // prefix, and both installations went through npm-cli.js.
  expect(readFileSync(join(home, 'npm'), 'utf8')).toBe(
    `${node}: uninstall -g --no-audit --no-fund hyperframes\n`,
  );
  expect(process.env['PATH']?.startsWith(node)).toBe(true);
  expect(await isHyperframesReady()).toBe(true);

  const environment = JSON.parse(readFileSync(join(node, 'environment'), 'utf8'));
  expect(environment).toMatchObject({ npm_config_cache: join(getDepsDir(), 'npm-cache') });
  expect(environment).not.toHaveProperty('NPM_CONFIG_USERCONFIG');

  const browsers = join(home, 'VQR', 'browsers');
  const link = join(browsers, 'puppeteer', 'chrome-headless-shell', '149.0.7827.55');
  expect(existsSync(join(link, 'chrome-headless-shell.exe'))).toBe(true);
  expect(await uninstallHyperframes()).toEqual({ success: true, error: '', installDir: '全局 npm' });
  // Uninstalling removes the entry under puppeteer but leaves the browser itself under
  // ms-playwright, which the last expectation confirms.
  expect(existsSync(link)).toBe(false);
  const shell = join(
    'chromium_headless_shell-1228',
    'chrome-headless-shell-win64',
    'chrome-headless-shell.exe',
  );
  expect(existsSync(join(browsers, 'ms-playwright', shell))).toBe(true);
});

it('has npm install where the program looks, whatever the user has set', () => {
  writeFileSync(join(home, '.npmrc'), `prefix=${home}/elsewhere`);
  vi.stubEnv('HOME', home);
  // Runs the real npm with the usual PATH, since the one put there by beforeEach would only take
  // notes.
  const rootIn = (env: NodeJS.ProcessEnv) =>
    execFileSync('npm', ['root', '-g'], { env: { ...env, PATH: usualPath }, encoding: 'utf8' });
  // The counter-check: without npmEnvFor the user's .npmrc does move the global folder, so the
  // next line proves that it is overruled.
  expect(rootIn({ HOME: home })).toContain(join(home, 'elsewhere'));
  expect(rootIn(npmEnvFor(getDepsDir()))).toContain(node);
});

it('says why the tool is of no use yet', async () => {
  const npm = join(node, 'node_modules', 'npm', 'bin', 'npm-cli.js');
  // Of the two lines on stderr, the error has to be reported and not the warning before it.
  writeFileSync(npm, "console.error('npm warn old\\nnpm error code E404'); process.exit(1)");
  expect(await installHyperframes()).toMatchObject({ success: false, error: 'npm error code E404' });
  writeFileSync(npm, NPM);

  // The script in NPM has the earlier address written into it and no longer recognises the mirror,
  // so the tool runs at the first attempt and only the browser is missing. This change and the 404
  // below last to the end of the file, so a test added after this one would meet them.
  settings.NPM_MIRROR = 'another';
  server.files['chrome-headless-shell-1228.zip'] = 404;
  expect(await installHyperframes()).toMatchObject({
    success: false,
    error: expect.stringMatching(/^hyperframes CLI 已装，但浏览器内核未就位: 未找到 Chromium 无头壳/),
  });
  // The tool itself is installed and runs, but without its browser it doesn't count as ready.
  expect(await isHyperframesReady()).toBe(false);
});
