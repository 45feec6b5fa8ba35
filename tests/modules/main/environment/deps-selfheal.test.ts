// Linux only: shell scripts take the place of what is installed.
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { globalAgent } from 'node:https';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { attempt } from '../../../../app/common/attempt';
import { type FileServer, makeCertificate, serveFiles } from '../../../file-server';
import {
  BARE_MACHINE,
  bareMachine,
  FFMPEG,
  GIT,
  makeRuntimes,
  NODE,
  PYTHON_TAR,
  PYTHON_ZIP,
} from '../../../portable-runtimes';
import { putPrograms, writePrograms } from '../../../programs';
import { skipPauses } from '../../../time-limit';

/**
 * Takes the type alone, so the module isn't loaded here but by the import in beforeAll, once its
 * surroundings are ready.
 */
type SelfHeal = typeof import('../../../../app/modules/main/environment/deps-selfheal');

const dist = join(import.meta.dirname, '..', '..', '..', '..', 'dist');
const localSources = join(import.meta.dirname, '..', '..', '..', 'e2e', 'faults', 'local-sources.cjs');
const certificate = makeCertificate();
const { files, checksums } = makeRuntimes();
let server: FileServer;
let heal: SelfHeal;
let deps: string;
let splash: string[];
let log: string[];

// The order matters: the certificate is trusted and the server runs before its address goes into
// LOCAL_SOURCES, `localSources` is loaded with those variables set, and the module under test is
// imported last.
beforeAll(async () => {
  globalAgent.options.ca = certificate.cert;
  server = await serveFiles({}, certificate);
  const home = mkdtempSync(join(tmpdir(), 'sources-'));
  symlinkSync(dist, join(home, 'dist'));
  vi.stubEnv('HOME', home);
  vi.stubEnv('LOCAL_SOURCES', server.url);
  vi.stubEnv('LOCAL_CHECKSUMS', JSON.stringify(checksums));
  createRequire(import.meta.url)(localSources);
  heal = await import('../../../../app/modules/main/environment/deps-selfheal');
});
afterAll(() => server.close());

beforeEach(() => {
  // This takes back LOCAL_SOURCES and LOCAL_CHECKSUMS as well. They were needed while loading; the
  // test that starts child processes hands them over again.
  vi.unstubAllEnvs();
  // The quote, the blanks and the Chinese character in the name break commands that don't quote or
  // encode their paths properly.
  const home = mkdtempSync(join(tmpdir(), "o'neil 王 "));
  for (const [name, value] of Object.entries(bareMachine(home))) vi.stubEnv(name, value);
  vi.stubEnv('APPDATA', home);
  putPrograms(BARE_MACHINE);
  deps = heal.getDepsDir();
  [splash, log] = [[], []];
  server.requests.length = 0;
  // The server's own object is emptied and filled again in place, so that what one test replaced,
  // cut or turned into a 404 doesn't reach the next.
  for (const name of Object.keys(server.files)) delete server.files[name];
  Object.assign(server.files, files);
  skipPauses();
});

const selfHeal = () =>
  heal.selfHealBaseDeps({
    splashSend: (...status) => splash.push(status.join('|')),
    log: (...entry) => log.push(entry.join(' ')),
  });

it('installs all runtimes on a bare machine, and nothing at the next start', async () => {
  expect(await selfHeal()).toBe(true);
  expect(log).toEqual(heal.BASE_DEPS.map(({ name }) => `信息 自愈 ${name} 安装完成`));
  expect(splash.filter(line => line.includes('|ok|'))).toEqual([
    'Python 3.12 已就绪|ok|35|python',
    'Node.js 24 (npm) 已就绪|ok|50|node',
    'FFmpeg 已就绪|ok|65|ffmpeg',
    'Git (MinGit) 已就绪|ok|78|git',
    '7-Zip (7zr) 已就绪|ok|86|7z',
    'VC++ 运行库 已就绪|ok|95|vcredist',
  ]);
  // Five folders stand beside the markers: the VC++ runtime leaves a marker but no folder here.
  // The temporary folder has to be gone once everything is in place.
  expect(readdirSync(deps).sort()).toEqual(
    ['7z', 'ffmpeg', 'git', 'node', 'python', ...heal.BASE_DEPS.map(({ id }) => `${id}.done`)].sort(),
  );

  server.requests.length = 0;
  splash.length = 0;
  // Nothing is asked: neither the registry nor PATH.
  vi.stubEnv('PATH', '/nowhere');
  expect(await selfHeal()).toBe(false);
  expect(splash).toHaveLength(7);
  // This closing line belongs to a start with nothing to do; the `|ok|` lines of the first run,
  // listed above in full, don't have it.
  expect(splash.at(-1)).toBe('基础依赖已就绪|ok|20');
  expect(server.requests).toEqual([]);
});

/** Which host was asked for a whole file or the rest of one. */
const asked = () => server.requests.map(request => request.replace(/^\/([^/]+).*?( from)?( \d+)?$/, '$1$2'));

it('passes sources that lie, break off or have another build, and goes on with the same file only', async () => {
  const half = 1.2 * 1024 * 1024;
  Object.assign(server.files, {
    [`files.velquor.example/${PYTHON_ZIP}`]: { body: files[PYTHON_ZIP], cutAt: half },
    [`registry.npmmirror.com/${PYTHON_TAR}`]: Buffer.from('<html>Log in first</html>'),
    [`gh-proxy.com/${PYTHON_TAR}`]: { body: files[PYTHON_TAR], cutAt: half },
  });
  const texts: string[] = [];
  const onMsg = (text: string) => texts.push(text);
  expect(await heal.installOneDep('python', { onMsg })).toEqual({ ok: true, already: false });
  // A request such as '/github.com/a.zip from 7' reads 'github.com from' here. The cut ZIP is
  // tried again from where it broke off, but the next source has the tar, another build, and so
  // starts at zero. Its HTML page fails the checksum, so gh-proxy.com starts at zero too.
  // github.com then goes on with the part that gh-proxy.com left, because both have the same file.
  expect(asked()).toEqual([
    'files.velquor.example',
    'files.velquor.example from',
    'registry.npmmirror.com',
    'gh-proxy.com',
    'gh-proxy.com from',
    'github.com from',
  ]);
  expect(texts).toContain('正在安装必要依赖（Python 3.12）该源不可用(文件校验未通过)，切换备用源…');
  // Five of the six requests above failed, and the log has as many lines. It can still be read
  // because installing a single runtime doesn't clear the temporary folder.
  expect(
    readFileSync(join(deps, '.tmp', 'download.log'), 'utf8')
      .trim()
      .split('\n'),
  ).toHaveLength(5);
});

it('keeps half a download when another source has only something wrong', async () => {
  const half = { body: files[PYTHON_ZIP]!, cutAt: 1.2 * 1024 * 1024 };
  Object.assign(server.files, {
    [`files.velquor.example/${PYTHON_ZIP}`]: half,
    [PYTHON_TAR]: Buffer.from('<html>Too many requests</html>'),
  });
  // Neither build can be completed: the ZIP breaks off and the tar is an HTML page.
  expect(await heal.installOneDep('python')).toMatchObject({ ok: false });
  server.requests.length = 0;
  Object.assign(server.files, files, { [`files.velquor.example/${PYTHON_ZIP}`]: files[PYTHON_ZIP] });
  expect(await heal.installOneDep('python')).toEqual({ ok: true, already: false });
  // A single request that goes on from the old part proves that the failed tar neither overwrote
  // nor deleted what had arrived of the ZIP.
  expect(asked()).toEqual(['files.velquor.example from']);
});

it('installs nothing whose content is damaged or that nobody has signed', async () => {
  const damaged = Buffer.from(files[FFMPEG]!);
  // One flipped bit leaves the size as it was, so only a check of the content can notice. The
  // length has to be even: a Buffer ignores a write to a fractional index, and the file would stay
  // whole.
  damaged[damaged.length / 2]! ^= 1;
  server.files[FFMPEG] = damaged;
  server.files['ffmpeg-release-essentials.zip'] = 404;
  expect(await heal.installOneDep('ffmpeg')).toMatchObject({ error: '下载失败(服务端返回 HTTP 404)' });
  // Were this script run in spite of the failed check, it would create vc-ran in the home folder;
  // the last expectation looks for that file.
  server.files['vc_redist.x64.exe'] = Buffer.from('touch "$HOME/vc-ran"');
  expect(await heal.installOneDep('vcredist')).toMatchObject({ error: '下载失败(文件校验未通过)' });
  expect(readdirSync(deps)).toEqual(['.tmp']);
  expect(existsSync(join(process.env['HOME']!, 'vc-ran'))).toBe(false);
});

it('counts a runtime as missing when one of its files can’t be put in place', async () => {
  // A folder with something in it stands where the LICENSE file has to go, so putting that one
  // file in place fails.
  mkdirSync(join(deps, 'node', 'LICENSE', 'mine'), { recursive: true });
  expect(await heal.installOneDep('node')).toMatchObject({ error: '解压/安装失败' });
  // The presence of node.exe is what makes the folder look installed, so it mustn't arrive when
  // another file has failed.
  expect(readdirSync(join(deps, 'node'))).not.toContain('node.exe');
  expect(readdirSync(deps).sort()).toEqual(['.tmp', 'node']);
});

it('waits for a virus scanner that holds what has just been unpacked', async () => {
  // The spy has to sit on the compiled module's own exports, hence the require from inside dist.
  const renaming = createRequire(join(dist, 'app', 'main.js'))('./modules/main/files/rename.js');
  const held = Object.assign(new Error(), { code: 'EPERM' });
  // Only the first call is refused; the second reaches the real function, which makes two calls in
  // all.
  const rename = vi.spyOn(renaming, 'renameWhenFree').mockRejectedValueOnce(held);
  expect(await heal.installOneDep('git')).toEqual({ ok: true, already: false });
  expect(rename).toHaveBeenCalledTimes(2);
  rename.mockRestore();
});

it('leaves a damaged Python whole while something holds it', async () => {
  await heal.installOneDep('python');
  writeFileSync(join(deps, 'python', 'python.exe'), 'exit 1');
  const renaming = createRequire(join(dist, 'app', 'main.js'))('./modules/main/files/rename.js');
  // Here the refusal lasts, so no number of attempts helps and the installation has to give up.
  const rename = vi.spyOn(renaming, 'renameWhenFree').mockRejectedValue(new Error('in use'));
  expect(await heal.installOneDep('python')).toMatchObject({ error: '解压/安装失败: in use' });
  rename.mockRestore();
  // The old folder is still complete apart from its damaged program, so nothing was deleted before
  // the move had succeeded. As soon as renaming works, the next call replaces it.
  expect(existsSync(join(deps, 'python', 'Lib', 'site.py'))).toBe(true);
  expect(await heal.installOneDep('python')).toEqual({ ok: true, already: false });
});

it('gives up a part that no source goes on with', async () => {
  mkdirSync(join(deps, '.tmp'), { recursive: true });
  // Lays down the first 1.1 MiB of the archive as if an earlier start had been interrupted.
  writeFileSync(join(deps, '.tmp', 'node.zip'), files[`${NODE}.zip`]!.subarray(0, 1.1 * 1024 * 1024));
  server.files[`${NODE}.zip`] = 404;
  // The one source left sends the whole file even when asked for the rest. Appended to the part,
  // that would give 1.1 MiB too much, so the part has to be dropped for the installation to
  // succeed.
  server.files[`files.velquor.example/${NODE}.zip`] = { body: files[`${NODE}.zip`]!, ignoresRange: true };
  expect(await heal.installOneDep('node')).toEqual({ ok: true, already: false });
});

it('leaves what has arrived for the next start while something is missing', async () => {
  for (const name of Object.keys(files)) server.files[name] = 404;
  server.files[GIT] = files[GIT];
  // True although only Git could be installed: a failure elsewhere doesn't turn the result into
  // false.
  expect(await selfHeal()).toBe(true);
  expect(splash).toContain('FFmpeg 安装失败（可进环境面板重试）|err|65|ffmpeg');
  expect(log).toContain('警告 自愈 FFmpeg 安装失败: 下载失败(服务端返回 HTTP 404)');
  expect(existsSync(join(deps, '.tmp', 'download.log'))).toBe(true);
  Object.assign(server.files, files);
  expect(await selfHeal()).toBe(true);
  // The temporary folder goes only now that nothing is missing; after the incomplete run above it
  // was kept.
  expect(existsSync(join(deps, '.tmp'))).toBe(false);
});

// The last column is `already`: true means that a program on the machine was accepted, false that
// the portable one was installed. A Python under WindowsApps is passed over and the search goes on
// behind it, a Node has to print something, and a Git counts even if it exits with 1.
it.each([
  ['python', 'a placeholder of the Store', { 'WindowsApps/python.exe': 'echo Python' }, false],
  ['python', 'one behind it', { 'WindowsApps/python.exe': 'exit 9', 'real/python.exe': 'echo Python' }, true],
  ['node', 'a program that says nothing', { 'node.exe': '' }, false],
  ['git', 'any Git', { 'git.exe': 'exit 1' }, true],
])('looks for %s on the machine: %s', async (id, _name, programs, already) => {
  const folder = mkdtempSync(join(tmpdir(), 'machine-'));
  const found = Object.entries(programs).map(([name, script]) => {
    const program = join(folder, name);
    mkdirSync(dirname(program), { recursive: true });
    writeFileSync(program, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    return program;
  });
  // The paths go into the script unquoted, which works because their folder, unlike the home
  // folder of these tests, has a plain name.
  putPrograms({ where: `printf '%s\\n' ${found.join(' ')}` });
  expect(await heal.installOneDep(id)).toEqual({ ok: true, already });
});

it('starts the Python that it has found, not the placeholder before it', async () => {
  const placeholder = writePrograms({ python: 'exit 9' });
  const store = join(placeholder, 'WindowsApps');
  mkdirSync(store);
  renameSync(join(placeholder, 'python'), join(store, 'python'));
  const real = writePrograms({ python: 'echo Python 3.12' });
  // The placeholder stands first and the real Python last, so a plain `python` would start the one
  // that exits with 9.
  vi.stubEnv('PATH', [store, process.env['PATH'], real].join(delimiter));
  putPrograms({ where: `printf '%s\\n' ${store}/python ${real}/python` });
  expect(await heal.installOneDep('python')).toEqual({ ok: true, already: true });
  // Looks the name up in this process's PATH. It would throw on the placeholder's exit code, so
  // installOneDep must have put the real folder ahead of it.
  expect(execFileSync('python', { encoding: 'utf8' })).toBe('Python 3.12\n');
});

// The markers of the first installation stay in place in both cases, so a marker alone can't be
// what decides.
it.each(['gone', 'damaged'])('installs a runtime again that is %s, whatever was noted of it', async state => {
  for (const id of ['ffmpeg', 'python']) await heal.installOneDep(id);
  // Written after Python's first installation, so its absence at the end is due to the second one.
  writeFileSync(join(deps, 'rapidocr.done'), '');
  for (const program of ['ffmpeg/ffmpeg.exe', 'python/python.exe']) {
    if (state === 'gone') rmSync(join(deps, program));
    else writeFileSync(join(deps, program), 'exit 1');
  }
  for (const id of ['ffmpeg', 'python'])
    expect(await heal.installOneDep(id)).toEqual({ ok: true, already: false });
  expect(execFileSync(join(deps, 'ffmpeg', 'ffmpeg.exe'), { encoding: 'utf8' })).toBe('ffmpeg\n');
  // Its packages went with the old Python.
  expect(readdirSync(deps)).not.toContain('rapidocr.done');
});

it('takes no FFmpeg from others that its maker has not published', async () => {
  // The first source has no such file and gh-proxy.com offers a different archive under its name,
  // which the checksum has to give away.
  server.files[`files.velquor.example/${FFMPEG}`] = 404;
  server.files[`gh-proxy.com/${FFMPEG}`] = files['ffmpeg-release-essentials.zip'];
  const texts: string[] = [];
  const install = () => heal.installOneDep('ffmpeg', { onMsg: text => texts.push(text) });
  expect(await install()).toEqual({ ok: true, already: false });
  expect(texts).toContain('正在安装必要依赖（FFmpeg）该源不可用(文件校验未通过)，切换备用源…');
  expect(asked().slice(-2)).toEqual(['github.com', 'github.com']);

  rmSync(join(deps, 'ffmpeg'), { recursive: true });
  server.files['checksums.sha256'] = 404;
  server.requests.length = 0;
  expect(await install()).toEqual({ ok: true, already: false });
  // With the checksums gone, files.velquor.example is the only host asked for this file, and it
  // still answers 404 from the first half of the test.
  expect(server.requests.filter(request => request.endsWith(FFMPEG))).toEqual([
    expect.stringContaining('files.velquor.example'),
    expect.stringContaining('files.velquor.example'),
  ]);
});

it('installs a runtime once for two who ask', async () => {
  // The second caller finds the work of the first. Had both run side by side, both would report
  // `already: false`.
  const replies = await Promise.all([heal.installOneDep('7z'), heal.installOneDep('7z')]);
  expect(replies).toEqual([
    { ok: true, already: false },
    { ok: true, already: true },
  ]);
  expect(await heal.installOneDep('java')).toEqual({ ok: false, already: false, error: '未知底座: java' });
});

it('never takes a part for the whole, whenever it is killed', async () => {
  const home = process.env['HOME']!;
  symlinkSync(dist, join(home, 'dist'));
  // Stands for something of the user's inside the Node folder; it has to outlive the killed
  // attempts and the final installation.
  const before = join(deps, 'node', 'node_modules', 'npm', 'mine');
  mkdirSync(dirname(before), { recursive: true });
  writeFileSync(before, '');
  // Both files are loaded by `--require` before the child's own code, so the child sees the local
  // sources from its first request.
  const start = [join(dist, 'standin', 'register.js'), localSources].flatMap(file => ['--require', file]);
  const module = join(dist, 'app', 'modules', 'main', 'environment', 'deps-selfheal.js');
  const env = {
    ...process.env,
    LOCAL_SOURCES: server.url,
    LOCAL_CHECKSUMS: JSON.stringify(checksums),
    NODE_EXTRA_CA_CERTS: certificate.certFile,
  };

  // Folders appear and vanish while the child works, so one that can't be read counts as empty.
  const filesIn = (folder: string) =>
    attempt(() => readdirSync(folder, { recursive: true, encoding: 'utf8' }), []);
  /** Of every program that counts as installed: the files around it, with their sizes. */
  const found = new Map<string, string[]>();
  // Notes a runtime the first time its program exists and then leaves that entry alone, so later
  // rounds can't cover up an incomplete first sight.
  const look = () => {
    for (const program of ['python/python.exe', 'node/node.exe']) {
      const folder = join(deps, dirname(program));
      if (found.has(folder) || !existsSync(join(deps, program))) continue;
      found.set(
        folder,
        filesIn(folder).map(name => `${name} ${statSync(join(folder, name)).size}`),
      );
    }
  };
  // These are beginnings of paths below `deps`. The slash in 'python/' keeps it from matching
  // python.done or the bare folder name, so a file inside has to exist. A round starts with what
  // the one before left, and a name already there ends the wait at once.
  const moments = ['.tmp/python.zip', '_python_tmp', 'python/', '_node_tmp', 'node/LICENSE', 'node/node.exe'];
  for (const moment of moments) {
    const child = spawn(process.execPath, [...start, '-e', `require('${module}').selfHealBaseDeps({})`], {
      env,
    });
    // Set up before the wait, so that an exit isn't missed if the child finishes by itself.
    const ended = once(child, 'exit');
    // A busy machine may let a short moment pass unseen.
    while (child.exitCode === null && !filesIn(deps).some(name => name.startsWith(moment))) await sleep(1);
    child.kill('SIGKILL');
    // Until the process has ended, files could still change under `look`.
    await ended;
    look();
  }
  await selfHeal();
  expect(readdirSync(deps).filter(name => name.startsWith('_'))).toEqual([]);
  // `afterwards` is a copy of what was seen between the kills; `look` then reads the finished
  // folders anew. Equal names and sizes mean that whatever looked installed after a kill was
  // already whole.
  const afterwards = new Map(found);
  found.clear();
  look();
  expect(found).toEqual(afterwards);
  expect(existsSync(before)).toBe(true);
});

it('puts the runtimes in front of PATH, once', () => {
  const node = join(deps, 'node');
  // The Node folder is already in PATH and keeps its place at the end, while the empty entry is
  // dropped. The other four go to the front, Git with its cmd subfolder, and the second call adds
  // nothing.
  vi.stubEnv('PATH', ['/first', '', node].join(delimiter));
  heal.injectDepsToPath();
  heal.injectDepsToPath();
  const added = [['7z'], ['git', 'cmd'], ['python'], ['ffmpeg']].map(way => join(deps, ...way));
  expect(process.env['PATH']).toBe([...added, '/first', node].join(delimiter));
});
