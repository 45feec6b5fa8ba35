import { appendFileSync, existsSync, mkdtempSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { readProject } from '../../../../../app/modules/main/brain/cockpit/project-git';
import { diff, log, overview, status } from '../../../../../app/modules/main/brain/git/brain-git';
import { runGit } from '../../../../../app/modules/main/brain/git/run-git';
import gitStatus from '../../../../../app/modules/main/tools/git_status';
import { onLinux } from '../../../../on-linux';
import { putPrograms, writePrograms } from '../../../../programs';
import { makeProject, makeRepository } from '../../../../project';

it('lists what is not committed, with every sign of a name', async () => {
  const { root, git, write } = makeRepository('a -> b.txt', 'kept.txt', 'old "1".txt', '中文 名.txt');
  write('a -> b.txt', '中文 名.txt', 'new\nline.txt', 'both');
  git('mv', 'old "1".txt', 'now -> [2].txt');
  git('add', '中文 名.txt', 'both');
  write('both');
  const { files, ...counts } = await status(root);
  expect(counts).toEqual({ ok: true, isRepo: true, total: 5, stagedCount: 3 });
  expect(files.map(({ code, path }) => `${code} ${path}`).sort()).toEqual([
    ' M a -> b.txt',
    '?? new\nline.txt',
    'AM both',
    'M  中文 名.txt',
    'R  now -> [2].txt',
  ]);
  expect(files.find(({ path }) => path === 'a -> b.txt')).toMatchObject({ staged: false, untracked: false });
});

it('names the maker of each commit, newest first', async () => {
  const { root, git } = makeRepository();
  const subjects = {
    'chore: VQR 共享大脑接入产物（骨架/记忆/闸门/文档）': 'init',
    'Fixed the basket': 'ai',
    'docs(api): prices': 'ai',
    'say what VQR does': 'ai',
    '[手动] fix: prices': 'user',
    'chore: tidy up': 'user',
  };
  // A terminal of another code page; signatures would stand between the commits.
  git('config', 'i18n.logOutputEncoding', 'GBK');
  git('config', 'log.showSignature', 'true');
  vi.stubEnv('GIT_COMMITTER_DATE', '2026-03-01T23:30:00+0800');
  for (const subject of Object.keys(subjects)) git('commit', '--allow-empty', '-m', subject);
  vi.unstubAllEnvs();
  const { commits } = await log(root, 6);
  expect(commits.map(({ subject, by }) => [subject, by])).toEqual(Object.entries(subjects).reverse());
  expect(commits[0]).toMatchObject({
    hashFull: git('rev-parse', 'HEAD').trim(),
    hash: git('rev-parse', '--short', 'HEAD').trim(),
    date: '2026-03-01 23:30',
    author: 'Developer',
  });
  const totals = await Promise.all([0, 'x', undefined, -5, 500].map(limit => log(root, limit)));
  expect(totals.map(({ total }) => total)).toEqual([7, 7, 7, 1, 7]);
});

it('shows the changes of a commit, of one file and of all, cut to a length', async () => {
  const { root, git, write } = makeRepository('[a].txt', 'a.txt', '中.txt', 'sub/b.txt');
  write('[a].txt', 'a.txt', '中.txt');
  git('add', 'a.txt');
  writeFileSync(join(root, 'a.txt'), 'x\n'.repeat(60));
  write('new.txt');

  const own = await diff(root, { file: '[a].txt' });
  expect(own.diff).toBe(git('diff', '--', ':(literal)[a].txt').trim());
  expect(await diff(join(root, 'sub'), { file: '[a].txt' })).toEqual(own);
  const both = await diff(root, { file: 'a.txt' });
  expect(both.diff).toBe([git('diff', '--cached').trim(), git('diff', 'a.txt').trim()].join('\n'));
  expect((await diff(root)).diff).toContain('+++ b/中.txt');
  expect(await diff(root, { file: 'a.txt', maxLines: 10 })).toEqual({
    ok: true,
    diff: both.diff.split('\n').slice(0, 50).join('\n'),
    truncated: true,
    lines: both.lines,
    note: `改动较长，只显示前 50 行（共 ${both.lines} 行）`,
  });
  expect(await diff(root, { file: 'new.txt' })).toMatchObject({ ok: true, diff: '', lines: 0 });
  expect(await diff(root, { file: 'sub/b.txt' })).toEqual({ ok: true, diff: '', truncated: false, lines: 1 });

  const hash = git('rev-parse', '--short', 'HEAD').trim();
  // A file of the same name doesn't take the commit's place.
  write(hash);
  expect((await diff(root, { hash })).diff).toMatch(/^commit .*first.*4 files changed.*\+a\.txt/s);
  expect(await diff(root, { hash: 'beef1234' })).toMatchObject({ ok: true, diff: '' });
  for (const word of ['HEAD', 'abcd~1', '--output=leak']) {
    expect(await diff(root, { hash: word })).toMatchObject({ ok: false, note: expect.stringMatching(/./) });
  }
  expect(existsSync(join(root, 'leak'))).toBe(false);

  writeFileSync(join(root, '.git', 'index'), 'damaged');
  expect(await diff(root)).toMatchObject({
    ok: false,
    diff: '',
    note: expect.stringMatching(/^git diff 失败/),
  });
});

onLinux('answers for folders without a repository, without a commit and without git', async () => {
  const { root, git, write } = makeProject();
  const nothing = { ok: true, isRepo: false, branch: '', status: null, log: null };
  expect(await overview(root)).toEqual(nothing);
  expect(await status(root)).toEqual({ ok: true, isRepo: false, files: [], total: 0, stagedCount: 0 });
  expect(await diff(root)).toMatchObject({ ok: false, note: '不是 git 仓库' });
  git('init', '-q');
  write('a.txt');
  expect(await overview(root)).toMatchObject({
    isRepo: true,
    branch: '',
    status: { total: 1 },
    log: { ok: false, error: 'git log 失败' },
  });
  vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1');
  expect(await overview(root)).toMatchObject({
    ok: false,
    isRepo: false,
    error: expect.stringContaining('safe.directory'),
  });
  vi.stubEnv('PATH', putPrograms({}));
  expect(await overview(root)).toMatchObject({ ok: false, error: expect.stringContaining('环境面板') });
  vi.unstubAllEnvs();
});

it('leaves a repository that can be changed when a run takes too long', async () => {
  const { root, git, write } = makeRepository();
  git('config', 'filter.slow.clean', 'sleep 9');
  writeFileSync(join(root, '.git', 'info', 'attributes'), 'large filter=slow');
  write('large', 'small');
  expect(await runGit(root, ['add', '-A'], { timeoutMs: 300 })).toMatchObject({ failure: '运行超时' });
  git('add', 'small');
});

describe('a project from a stranger', () => {
  /** Every program that its settings name, also those of its submodule, leaves a mark. */
  function makeTrap() {
    const marks = mkdtempSync(join(tmpdir(), 'marks-')).replaceAll('\\', '/');
    const leave = (name: string) => `touch '${marks}/${name}'; cat`;
    const { root, git, write } = makeRepository();
    for (const name of ['a.txt', 'b.txt']) writeFileSync(join(root, name), name);
    const inner = makeRepository('inner.txt');
    git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', inner.root, 'inner');
    writeFileSync(join(root, '.gitattributes'), 'a.txt filter=a=b diff=x\nb.txt filter=long');
    git('add', '-A');
    git('commit', '-qm', 'all');
    const signed = git('cat-file', 'commit', 'HEAD').replace(
      '\n\n',
      '\ngpgsig -----BEGIN PGP SIGNATURE-----\n\nx',
    );
    writeFileSync(join(root, '.git', 'commit'), signed);
    git('reset', '--soft', git('hash-object', '-t', 'commit', '-w', '.git/commit').trim());
    // Of the same size as before: git must look inside.
    for (const name of ['a.txt', 'b.txt']) writeFileSync(join(root, name), name.toUpperCase());
    write('inner/inner.txt');

    writeFileSync(
      join(root, '.git', 'more'),
      `[filter "a=b"]\nclean = "${leave('clean')}"\nsmudge = cat\nrequired`,
    );
    const settings = {
      'include.path': 'more',
      'filter.long.process': leave('process'),
      'diff.x.textconv': leave('textconv'),
      'diff.x.command': leave('command'),
      'diff.external': leave('external'),
      'diff.submodule': 'diff',
      'core.fsmonitor': leave('fsmonitor'),
      'gpg.program': join(writePrograms({ gpg: leave('gpg') }), 'gpg'),
      'format.pretty': '%G?',
    };
    for (const [key, value] of Object.entries(settings)) git('config', key, value);
    git('-C', 'inner', 'config', 'core.fsmonitor', leave('inner'));
    return { root, git, marks: () => readdirSync(marks).sort(), signed: git('rev-parse', 'HEAD').trim() };
  }

  it('runs none of its programs when it is looked at', async () => {
    const { root, git, marks, signed } = makeTrap();
    expect(await status(root)).toMatchObject({ ok: true, total: 2 });
    expect((await diff(root)).diff).toContain('+A.TXT');
    expect(await diff(root, { file: 'a.txt' })).toMatchObject({ ok: true });
    expect((await diff(root, { hash: signed })).diff).toContain('+a.txt');
    expect(await overview(root)).toMatchObject({ ok: true });
    expect((await readProject(root)).changes).toHaveLength(2);
    expect(await gitStatus.run({}, { workspaceDir: root })).toMatchObject({ changedCount: 2 });
    expect(marks()).toEqual([]);

    git('show', signed);
    git('status');
    expect(marks()).toEqual(['clean', 'fsmonitor', 'gpg', 'inner', 'process', 'textconv']);
  });

  onLinux('runs no hook for a file that has only been touched', async () => {
    const { root, git } = makeRepository('a.txt');
    const mark = join(root, '.git', 'mark');
    git('config', 'core.hooksPath', writePrograms({ 'post-index-change': `touch '${mark}'` }));
    utimesSync(join(root, 'a.txt'), 1, 1);
    expect(await diff(root)).toMatchObject({ ok: true, diff: '' });
    expect(existsSync(mark)).toBe(false);
    git('diff');
    expect(existsSync(mark)).toBe(true);
  });

  it('is not read, and not told as clean, where a filter can’t be named to git', async () => {
    const { root, git } = makeRepository('a.txt');
    const mark = join(root, '.git', 'mark');
    appendFileSync(join(root, '.git', 'config'), `[filter "\xff"]\nclean = "touch '${mark}'; cat"`, 'latin1');
    writeFileSync(join(root, '.gitattributes'), 'a.txt filter=\xff', 'latin1');
    writeFileSync(join(root, 'a.txt'), 'A.TXT\n');
    expect([await status(root), await diff(root)]).toMatchObject([{ ok: false }, { ok: false }]);
    expect((await readProject(root)).changes).toBeNull();
    expect(await gitStatus.run({}, { workspaceDir: root })).toMatchObject({ changedCount: null });
    expect(existsSync(mark)).toBe(false);
    git('status');
    expect(existsSync(mark)).toBe(true);
  });

  it('shows its true state', async () => {
    const { root, git, write } = makeRepository('changed.txt');
    const inner = makeRepository('inner.txt');
    git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', inner.root, 'inner');
    const settings = join(root, '.git', 'user');
    writeFileSync(settings, '[filter "own"]\nclean = tr a-z A-Z\nsmudge = tr A-Z a-z');
    vi.stubEnv('GIT_CONFIG_GLOBAL', settings);
    git('config', 'core.autocrlf', 'true');
    writeFileSync(join(root, '.gitattributes'), 'own.txt filter=own\n');
    const converted = { 'lines.txt': 'a\r\nb\r\n', 'own.txt': 'small\r\n' };
    const writeAgain = (folder: string) => {
      for (const [name, text] of Object.entries(converted)) writeFileSync(join(folder, name), text);
    };
    writeAgain(root);
    git('add', '-A');
    git('commit', '-qm', 'second');
    git('config', 'extensions.worktreeConfig', 'true');
    git('config', '--worktree', 'filter.own.clean', 'echo foreign');
    writeAgain(root);
    write('changed.txt');
    git('-C', 'inner', '-c', 'user.name=a', '-c', 'user.email=b', 'commit', '--allow-empty', '-qm', 'newer');
    const names = async (folder: string) => (await status(folder)).files.map(({ path }) => path);
    expect(await names(root)).toEqual(['changed.txt', 'inner']);

    const linked = join(mkdtempSync(join(tmpdir(), 'linked-')), 'tree');
    git('worktree', 'add', '-q', linked);
    writeAgain(linked);
    expect(await names(linked)).toEqual([]);
    writeFileSync(join(linked, 'own.txt'), 'other\r\n');
    expect(await names(linked)).toEqual(['own.txt']);
    vi.unstubAllEnvs();
  });

  it('is not completed from the server that it names', async () => {
    const source = makeRepository('a.txt');
    source.write('a.txt');
    source.git('commit', '-qam', 'second');
    source.git('config', 'uploadpack.allowFilter', 'true');
    const { root, git } = makeProject();
    git('clone', '-q', '--no-local', '--filter=blob:none', `file://${source.root}`, '.');
    const mark = join(root, 'mark');
    git('config', 'remote.origin.url', 'ssh://server.invalid/a');
    git('config', 'core.sshCommand', `touch '${mark}'; false`);
    const hash = git('rev-parse', 'HEAD~1').trim();
    expect(await diff(root, { hash })).toMatchObject({
      ok: false,
      note: expect.stringContaining('不在本机'),
    });
    expect(existsSync(mark)).toBe(false);
  });
});
