// Linux only: scripts stand in for the helper programs.
import { once } from 'node:events';
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterEach, describe, expect, it, vi } from 'vitest';
import type * as NativeHost from '../../../../app/modules/main/gui/native-host';
import { installCopy } from '../../../../standin/install-copy';
import { putPrograms } from '../../../programs';

// A program folder of its own, as other tests use the helpers of the built one.
const { home } = installCopy('{}');
const host = require(
  join(home, 'dist', 'app', 'modules', 'main', 'gui', 'native-host.js'),
) as typeof NativeHost;

function putHelper(folder: string, name: string, script: string): void {
  mkdirSync(join(home, 'dist', folder), { recursive: true });
  const file = join(home, 'dist', folder, name);
  writeFileSync(file, `#!/bin/sh\n${script}\n`);
  chmodSync(file, 0o755);
}
const said = (child: NativeHost.HelperProcess) => text(child.stdout);

afterEach(() => {
  vi.unstubAllEnvs();
});

it('prefers the installed program, then the developed one, then the script', async () => {
  putPrograms({ powershell: 'echo "$@"' });
  putHelper('native_bin', 'hook.exe', 'echo "installed $VQR_RPA_FLAG_DIR"');
  putHelper('app/native/bin', 'hook.exe', 'echo developed');
  putHelper('app/native/bin', 'uia.exe', 'echo "developed $EXTRA"');
  expect(await said(host.spawnHook('/flags'))).toBe('installed /flags\n');
  expect(await said(host.spawnUia({ EXTRA: 'more' }))).toBe('developed more\n');

  vi.stubEnv('VQR_NATIVE_DEBUG', 'true');
  expect(await said(host.spawnHook('/flags'))).toBe('installed /flags\n');
  vi.stubEnv('VQR_NATIVE_DEBUG', '1');
  const script = (name: string) => `-File ${join(home, 'dist/app/modules/main/tools', name)}`;
  expect(await said(host.spawnHook(''))).toBe(
    `-NoProfile -ExecutionPolicy Bypass ${script('rpa_hook.ps1')}\n`,
  );
  expect(await said(host.spawnReplay())).toBe(
    `-NoProfile -NonInteractive -Mta -ExecutionPolicy Bypass ${script('rpa_replay_host.ps1')}\n`,
  );
  expect(host.findHookExe()).toMatch(/native_bin/);
  expect(host.spawnType('text')).toBeNull();
});

it.each([
  [{ left: 0, top: 20, width: 0, height: 0 }, '-left 0 -top 20'],
  [{ left: -1920, top: 0, width: 30, height: 40 }, '-width 30 -height 40 -left -1920 -top 0'],
  [{ width: 5, height: 6 }, '-width 5 -height 6'],
])('captures %j with "%s"', async (region, args) => {
  putHelper('app/native/bin', 'capture.exe', 'echo "$@"');
  expect((await said(host.spawnCapture(region))).trim()).toBe(args);
});

it('gives the typing program its text as it is', async () => {
  putHelper('app/native/bin', 'type.exe', 'printf "%s " "$1"; cat');
  expect(await said(host.spawnType('你 "$HOME"\n')!)).toBe('--humanized 你 "$HOME"\n');
  expect(await said(host.spawnType('', { paste: true })!)).toBe('--paste ');
});

describe('a program that cannot be started', () => {
  it.each([
    ['is missing', 'no-such-helper', 'ENOENT'],
    ['is refused at once', 'a\0b', 'ERR_INVALID_ARG_VALUE'],
  ])('tells so by an event when it %s', async (_name, command, code) => {
    const child = host.startHelper(command, []);
    child.stdin.end('x');
    expect(await once(child, 'error')).toMatchObject([{ code }]);
  });
});
