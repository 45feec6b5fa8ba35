// Builds dist/: every module on its own, page scripts and preload scripts bundled, other files copied beside them.
import { spawnSync } from 'node:child_process';
import { cpSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { buildHelpers, helperFiles } from './helpers.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));
const dist = join(root, 'dist');
const SOURCES = ['app', 'ai', 'scripts', 'standin'];

/** Files of npm packages that the program hands out as they are. */
const LIBRARY_FILES = { 'app/skills/media-helper/gsap.min.js': 'gsap/dist/gsap.min.js' };

/** The front end that the development cloud serves, and where the program looks for its own copy of it. */
const FRONT_END = 'standin/cloud/site/public';
const FRONT_END_COPY = 'public';

const HELPERS = 'app/native/bin';

/**
 * What the program writes into its own folder: the note of its debugging port, and under Chinese names what developers
 * have recorded and made with it.
 */
const PRODUCTS = ['app/logs/**', 'app/[^a-z]*/**'];

function compile(project) {
  const tsc = join(root, 'node_modules', 'typescript', 'bin', 'tsc');
  const { status } = spawnSync(process.execPath, [tsc, '-p', project], { cwd: root, stdio: 'inherit' });
  if (status !== 0) throw new Error(`${project} does not compile`);
}

/** What a source becomes: classic scripts lose the mark that tells them from modules. */
const scriptOf = file => file.replace(/(\.script)?\.ts$/, '.js');

/**
 * Page scripts run in a page, preload scripts in front of one: neither can load a second module there. Classic scripts
 * share the globals of their page, with those of the front end, too: each stays as it is, and sets what none declares.
 */
async function bundleScripts(files) {
  const { build } = await import('esbuild');
  const common = {
    bundle: true,
    outdir: dist,
    outbase: root,
    sourcemap: 'inline',
    target: 'es2022',
    logLevel: 'warning',
  };
  const pages = files.filter(file => file.endsWith('.page.ts'));
  const scripts = files.filter(file => file.endsWith('.script.ts'));
  const preloads = files.filter(file => file.endsWith('.preload.ts'));
  if (pages.length) await build({ ...common, entryPoints: pages, format: 'iife' });
  if (preloads.length)
    await build({ ...common, entryPoints: preloads, format: 'cjs', external: ['electron'] });
  if (scripts.length) {
    const entryPoints = scripts.map(file => ({ in: file, out: scriptOf(relative(root, file)).slice(0, -3) }));
    await build({ ...common, entryPoints, bundle: false, tsconfigRaw: {} });
  }
}

/** The program folder describes itself: the packaged program finds its name and version there, the heartbeat VERSION. */
function writeProgramDescription() {
  const { name, version, description } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  writeFileSync(
    join(dist, 'app', 'package.json'),
    JSON.stringify({ name, version, description, main: 'main.js' }, null, 2),
  );
  writeFileSync(join(dist, 'app', 'VERSION'), version);
}

export async function build() {
  const { globSync } = await import('tinyglobby');
  const files = globSync(
    SOURCES.map(folder => `${folder}/**/*`),
    { cwd: root, dot: true },
  );
  compile('tsconfig.json');
  compile('tsconfig.pages.json');
  compile('tsconfig.scripts.json');
  compile('tsconfig.front-end.json');
  await bundleScripts(
    files.filter(file => /\.(page|preload|script)\.ts$/.test(file)).map(file => join(root, file)),
  );
  for (const file of files.filter(name => !name.endsWith('.ts'))) {
    const target = join(dist, file);
    mkdirSync(dirname(target), { recursive: true });
    cpSync(join(root, file), target);
  }
  for (const [file, source] of Object.entries(LIBRARY_FILES)) {
    cpSync(join(root, 'node_modules', source), join(dist, file));
  }
  await buildHelpers(join(dist, HELPERS));
  const helpers = helperFiles.map(file => `${HELPERS}/${file}`);
  await removeStale([...files, ...Object.keys(LIBRARY_FILES), ...helpers]);
  rmSync(join(dist, FRONT_END_COPY), { recursive: true, force: true });
  cpSync(join(dist, FRONT_END), join(dist, FRONT_END_COPY), { recursive: true });
  writeProgramDescription();
}

/** Builds when something is newer than the last build. Folders count too: their time tells of a file that left. */
export async function buildIfStale() {
  const { globSync } = await import('tinyglobby');
  const changed = path => statSync(join(root, path), { throwIfNoEntry: false })?.mtimeMs ?? 0;
  const sources = globSync(
    SOURCES.map(folder => `${folder}/**`),
    { cwd: root, dot: true, onlyFiles: false },
  );
  const built = changed(join('dist', 'app', 'package.json'));
  if ([...sources, 'package.json', 'dev/build.mjs'].some(path => changed(path) > built)) await build();
}

/** The tool registry loads whatever lies in its folder, so a module that left the sources must leave dist/ too. */
export async function removeStale(sources, folder = dist) {
  const { globSync } = await import('tinyglobby');
  const built = globSync(
    SOURCES.map(source => `${source}/**/*`),
    { cwd: folder, dot: true, ignore: PRODUCTS },
  );
  const expected = new Set(
    sources.flatMap(file => {
      if (!file.endsWith('.ts')) return [file];
      const script = scriptOf(file);
      return [script, `${script}.map`];
    }),
  );
  for (const file of ['app/package.json', 'app/VERSION']) expected.add(file);
  for (const file of built) if (!expected.has(file)) rmSync(join(folder, file));
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  await build();
  console.log(`Built ${relative(process.cwd(), dist) || dist}`);
}
