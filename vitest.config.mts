import { existsSync, readFileSync } from 'node:fs';
import { dirname, join, resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { globSync } from 'tinyglobby';
import { defineConfig } from 'vitest/config';

const root = fileURLToPath(new URL('.', import.meta.url));
const dist = join(root, 'dist');

/**
 * Tests import the sources by name and run the built modules: the program loads many of its modules by path
 * while it runs, and both ways must meet in the same module.
 */
const builtModules = {
  name: 'built-modules',
  enforce: 'pre' as const,
  resolveId(source: string, importer?: string) {
    if (source === 'electron') return { id: join(dist, 'standin', 'electron', 'index.js'), external: true };
    if (!source.startsWith('.') || !importer) return null;
    const file = resolve(dirname(importer), source).replace(/\.(ts|js)$/, '');
    const inSources = ['app', 'ai', 'standin'].some(folder => file.startsWith(join(root, folder) + sep));
    const built = join(dist, file.slice(root.length));
    // What is bundled into preload scripts and pages has no module of its own, unless an old build left one.
    const isBundled = /\.(page|preload)$/.test(file) || file.startsWith(join(root, 'app', 'bridge') + sep);
    if (!inSources || isBundled) return null;
    const script = [`${built}.js`, join(built, 'index.js')].find(path => existsSync(path));
    return script ? { id: script, external: true } : null;
  },
};

const isWindows = process.platform === 'win32';

/** The browser and the whole program run on Linux alone. Other test files say so, and why, in their first line. */
const LINUX_FOLDERS = ['tests/{e2e,pages,standin}/**'];
const OTHER_SYSTEM = isWindows ? '// Linux only:' : '// Windows only:';
const testFiles = globSync('tests/**/*.test.ts', { cwd: root, ignore: isWindows ? LINUX_FOLDERS : [] });

export default defineConfig({
  plugins: [builtModules],
  test: {
    include: testFiles.filter(file => !readFileSync(join(root, file), 'utf8').startsWith(OTHER_SYSTEM)),
    globalSetup: ['tests/build.mjs'],
    setupFiles: ['tests/setup.ts', ...(isWindows ? ['tests/windows/setup.ts'] : [])],
    pool: 'forks',
    silent: 'passed-only',
    // On a busy machine a program may take many seconds to start.
    testTimeout: 300_000,
    // Under wine the files that need the desktop wait for each other before their first test.
    hookTimeout: isWindows ? 1_800_000 : 300_000,
    expect: { poll: { timeout: 120_000 } },
    server: { deps: { external: [/\/dist\//] } },
  },
});
