// Small stand-ins for the runtimes and packages that a bare machine gets, as their makers would serve them.
import { execFileSync } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';

export const PYTHON_ZIP = 'pbs-python-3.12.7.zip';
export const PYTHON_TAR = 'cpython-3.12.7+20241016-x86_64-pc-windows-msvc-install_only.tar.gz';
export const NODE = 'node-v24.15.0-win-x64';
export const FFMPEG = 'ffmpeg-n8.1-latest-win64-gpl-8.1.zip';
export const GIT = 'MinGit-2.55.0.2-64-bit.zip';

/** Knows a package when pip has been asked for it, by the last of several; all else the machine's own Python does. */
const PYTHON = `#!/bin/sh
package="$HOME/$(printf %s "$*" | sed 's/.* //; s/-/_/g').installed"
case "$*" in
  '-c import win32gui') ;;
  '-c import '*) [ -f "$package" ] ;;
  *'pip install'*) echo "Collecting packages" && touch "$package" ;;
  *) exec python3 "$@" ;;
esac
`;

const NODE_PROGRAM = `#!/bin/sh
case "$*" in
  *playwright*) ;;
  *) exec node "$@" ;;
esac
`;

/** Knows how to install one package. */
const NPM = `
const { mkdirSync, writeFileSync } = require('node:fs');
const { join } = require('node:path');
const node = join(__dirname, '..', '..', '..');
const tool = join(node, 'node_modules', 'hyperframes');
mkdirSync(tool, { recursive: true });
writeFileSync(join(tool, 'package.json'), JSON.stringify({ bin: { hyperframes: './cli.js' } }));
writeFileSync(join(tool, 'cli.js'), '');
writeFileSync(join(node, 'hyperframes.cmd'), '');
console.log('added 1 package');
`;

/** Enough that a broken download is worth going on with. */
const filling = randomBytes(1.5 * 1024 * 1024);

const says = (text: string) => `#!/bin/sh\necho ${text}\n`;

const TREES: Record<string, Record<string, string | Buffer>> = {
  [PYTHON_ZIP]: { 'python/python.exe': PYTHON, 'python/Lib/site.py': filling },
  [PYTHON_TAR]: { 'python/python.exe': PYTHON, 'python/Lib/site.py': filling },
  [`${NODE}.zip`]: {
    [`${NODE}/node.exe`]: NODE_PROGRAM,
    [`${NODE}/node_modules/npm/bin/npm-cli.js`]: NPM,
    [`${NODE}/LICENSE`]: filling,
  },
  [FFMPEG]: { 'ffmpeg-n8.1/bin/ffmpeg.exe': says('ffmpeg'), 'ffmpeg-n8.1/LICENSE': filling },
  'ffmpeg-release-essentials.zip': { 'ffmpeg-8/bin/ffmpeg.exe': says('ffmpeg'), 'ffmpeg-8/README': 'other' },
  [GIT]: { 'cmd/git.exe': says('git'), 'etc/gitconfig': '' },
  'chrome-headless-shell-1228.zip': {
    'chromium_headless_shell-1228/chrome-headless-shell-win64/chrome-headless-shell.exe': says('shell'),
  },
};

function pack(name: string, tree: Record<string, string | Buffer>): Buffer {
  const folder = mkdtempSync(join(tmpdir(), 'archive-'));
  const archive = `${folder}.packed`;
  for (const [path, content] of Object.entries(tree)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content, { mode: 0o755 });
  }
  const tops = [...new Set(Object.keys(tree).map(path => path.split('/')[0]!))];
  if (name.endsWith('.zip'))
    execFileSync('python3', ['-m', 'zipfile', '-c', archive, ...tops], { cwd: folder });
  else execFileSync('tar', ['-czf', archive, ...tops], { cwd: folder });
  return readFileSync(archive);
}

/** By file name, with the checksums of those for which makers publish one. Some may hold other programs. */
export function makeRuntimes(programs: Record<string, string> = {}) {
  const files: Record<string, Buffer> = {
    '7zr.exe': Buffer.from(says('7-Zip')),
    'vc_redist.x64.exe': Buffer.from(
      '#!/bin/sh\n# CN=Microsoft Corporation, O=Microsoft Corporation, C=US\ntouch "$HOME/vc-ran"\n',
    ),
  };
  for (const [name, tree] of Object.entries(TREES)) {
    const own = Object.keys(tree).filter(path => basename(path) in programs);
    const changed = Object.fromEntries(own.map(path => [path, programs[basename(path)]!]));
    files[name] = pack(name, { ...tree, ...changed });
  }
  const checksumOf = (name: string) => createHash('sha256').update(files[name]!).digest('hex');
  const checksums = Object.fromEntries(
    [PYTHON_TAR, `${NODE}.zip`, GIT].map(name => [name, checksumOf(name)]),
  );
  files['checksums.sha256'] = Buffer.from(`${'0'.repeat(64)}  other.zip\n${checksumOf(FFMPEG)}  ${FFMPEG}\n`);
  return { files, checksums };
}

/** Programs in front of PATH: nothing is installed on this machine but what was installed just now. */
export const BARE_MACHINE = {
  where: 'exit 1',
  powershell: `case "$*" in
  *'VC\\Runtimes\\x64'*) [ -f "$HOME/vc-ran" ] && echo 1 ;;
  *) exec "$STANDINS/powershell" "$@" ;;
esac`,
};

/** As on Windows, it doesn't find what is named with letters of another code page. */
const TAR = `#!/bin/sh
case $(printf %s "$*" | LC_ALL=C tr -d ' -~') in
  '') exec tar "$@" ;;
  *) echo 'No such file' >&2; exit 1 ;;
esac
`;

/** A home folder for a bare machine, and the variables by which its programs find each other. */
export function bareMachine(home: string) {
  const system = join(home, 'Windows', 'System32');
  mkdirSync(system, { recursive: true });
  writeFileSync(join(system, 'tar.exe'), TAR, { mode: 0o755 });
  return {
    HOME: home,
    SystemRoot: join(home, 'Windows'),
    STANDINS: join(import.meta.dirname, '..', 'dist', 'standin', 'bin'),
  };
}
