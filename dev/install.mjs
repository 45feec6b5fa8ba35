// Installs what a fresh machine lacks: the npm packages and, on Debian as root, the programs that the stand-ins use.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));
const stamp = join(root, 'node_modules', '.installed-lock');

/** Debian package -> the program (or file) that shows it is there. */
const SYSTEM_PACKAGES = {
  chromium: 'chromium',
  ffmpeg: 'ffmpeg',
  python3: 'python3',
  procps: 'ps',
  openssl: 'openssl',
  'fonts-noto-cjk': '/usr/share/fonts/opentype/noto',
  'fonts-noto-color-emoji': '/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf',
};

const isOnPath = program =>
  program.startsWith('/')
    ? existsSync(program)
    : (process.env.PATH ?? '').split(delimiter).some(folder => existsSync(join(folder, program)));

function run(command, args) {
  const { status } = spawnSync(command, args, {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  if (status !== 0) throw new Error(`${command} ${args.join(' ')} failed`);
}

function installPackages() {
  const lock = readFileSync(join(root, 'package-lock.json'), 'utf8');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === lock) return;
  run('npm', ['ci', '--no-fund', '--no-audit']);
  writeFileSync(stamp, lock);
}

export function installSystemPackages(packages = SYSTEM_PACKAGES) {
  if (process.platform === 'win32') return;
  const missing = Object.keys(packages).filter(name => !isOnPath(packages[name]));
  if (missing.length === 0) return;
  if (!existsSync('/usr/bin/apt-get') || process.getuid?.() !== 0) {
    console.warn(`Please install: ${missing.join(', ')}`);
    return;
  }
  run('apt-get', ['update', '-qq']);
  run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...missing]);
}

export function install() {
  installPackages();
  installSystemPackages();
}
