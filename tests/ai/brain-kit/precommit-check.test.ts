/*
 * Runs the Python commit gate as a process of its own against a throwaway git repository, and
 * checks what it says about the staged files. `put` writes files with a chosen age, `git` stages
 * them, and `judge` starts the gate and returns its reasons, so a test goes through these in that
 * order, often several times. `root` is shared by all helpers and points to a new repository
 * before each test. The later tests add locks, tickets, plans and change logs, by which the gate
 * judges a task beyond the assertions.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { USER_GLOBAL_TPL } from '../../../app/modules/main/brain/templates/brain-templates';

const GATE = join(import.meta.dirname, '../../../ai/brain-kit/precommit-check.py');
const RULES = '.vqr/assertions/项目断言.md';

let root: string;
const git = (...args: string[]) => execFileSync('git', ['-C', root, ...args], { encoding: 'utf8' });
const now = new Date();
/**
 * Put together from local parts, because `toISOString` would give the day in UTC, which for some
 * hours is another one.
 */
const today = `${now.getFullYear()}-${String(now.getMonth() + 1).padStart(2, '0')}-${String(now.getDate()).padStart(2, '0')}`;

function put(path: string, text: string | object, minutesAgo = 0) {
  const file = join(root, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, typeof text === 'string' ? text : JSON.stringify(text));
  // `utimesSync` takes seconds, not milliseconds. The age matters where the gate compares code
  // with its plan.
  const time = Date.now() / 1000 - minutesAgo * 60;
  utimesSync(file, time, time);
}

/** The reasons against what is staged; none when the commit may go on. */
function judge(env: NodeJS.ProcessEnv = {}): string[] {
  const run = spawnSync('python3', [GATE], {
    cwd: root,
    encoding: 'utf8',
    env: { ...process.env, PYTHONIOENCODING: 'utf-8', VQR_USER_BRAIN: '', ...env },
  });
  // The gate leaves its result inside `.git`, so `root` must be a repository before this runs.
  // Verdict, exit code and printed text have to agree with the reasons: none means PASS and 0, one
  // or more mean FAIL and 1.
  const { verdict, reasons } = JSON.parse(readFileSync(join(root, '.git/vqr-gate-last.txt'), 'utf8'));
  expect([verdict, run.status], run.stdout + run.stderr).toEqual(reasons.length ? ['FAIL', 1] : ['PASS', 0]);
  for (const reason of reasons) expect(run.stdout).toContain(reason);
  return reasons;
}

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'gate-'));
  git('init', '-q');
  // A commit needs an identity, and the machine may have none configured.
  git('config', 'user.name', 'x');
  git('config', 'user.email', 'x');
});

/** One commit, judged by each rule. */
const FILES = {
  'src/a/b.ts': 'x;\n  eval("1")',
  'src/[id].ts': 'none',
  'src/i.ts': 'auth',
  'docs/变更.md': '已登录',
  'comments/a.js': '// eval(1)\n/* eval(\n eval( */\n',
  'comments/b.py': '# eval(',
  'comments/c.html': '<!-- eval( -->',
  'comments/d.js': '/* why */ eval(1)',
  'app.css': '#app { color: red }',
};
const JUDGED: [rule: string, reason?: string][] = [
  ['改了 `src/**` → 必须同步 `CHANGELOG.md`', '改了 src/[id].ts，必须同步 CHANGELOG.md'],
  ['改了 `src/**` → 必须同步 `docs/*.md`'],
  ['改了 `s?c/a/` → 必须同步 `x`', '改了 src/a/b.ts，必须同步 x'],
  ['改了 `*.ts` → 必须同步 `x`'],
  ['`src/**/[id].ts` 必须含 `auth`', 'src/[id].ts 必须含 auth'],
  ['`**.md` 必须含 `登录`'],
  ['`./src/**.ts` 禁止出现 `eval(`', 'src/a/b.ts 禁止出现 eval('],
  ['`comments/**` 禁止出现 `eval(`', 'comments/d.js 禁止出现 eval('],
  ['`app.css` 禁止出现 `red`', 'app.css 禁止出现 red'],
];

it('judges a commit by every assertion of the project', () => {
  const rules = JUDGED.map(([rule]) => `- ${rule}（${today}，测试）`);
  // The rule inside the HTML comment, like the one in the README beside it, would refuse every
  // file here if it were read.
  put(RULES, ['# 断言', '<!-- 例：', '- `**` 必须含 `never`', '-->', ...rules].join('\n'));
  put('.vqr/assertions/README.md', '- `**` 必须含 `never`');
  for (const [path, text] of Object.entries(FILES)) put(path, text);
  // Without `:(literal)` git would take the brackets of `src/[id].ts` for a pattern.
  git('add', ...Object.keys(FILES).map(path => `:(literal)${path}`));
  expect(judge()).toEqual(JUDGED.flatMap(([, reason]) => reason ?? []));
});

it('judges what is staged, and only it', () => {
  put(RULES, '- `**` 禁止出现 `TODO`\n- 新增 `*.ts` → 必须同步 `list`\n- 改了 `old.ts` → 必须同步 `list`');
  put('a.ts', 'TODO');
  put('old.ts', 'x');
  expect(judge()).toEqual([]);
  git('add', '.');
  put('a.ts', 'done');
  expect(judge()).toEqual(['a.ts 禁止出现 TODO', '新增了 a.ts，必须同步 list', '改了 old.ts，必须同步 list']);
  git('add', 'a.ts');
  git('commit', '-qm', 'x', '--no-verify');
  put('a.ts', 'TODO');
  put('.gitignore', '');
  git('add', '.gitignore');
  expect(judge()).toEqual([]);
  // A rename counts twice, as a new file under the new name and as a change of the old one.
  git('mv', 'old.ts', 'new.ts');
  expect(judge()).toEqual(['新增了 new.ts，必须同步 list', '改了 old.ts，必须同步 list']);
});

it("asks for the user's own rules only where their folder is named, and lets merges through", () => {
  put('brain/G-assertions.md', '- 改了 `a.ts` → 必须同步 `b.ts`');
  put('a.ts', '1');
  git('add', 'a.ts');
  const own = { VQR_USER_BRAIN: join(root, 'brain') };
  expect(judge()).toEqual([]);
  expect(judge(own)).toEqual(['改了 a.ts，必须同步 b.ts']);
  // Examples that nobody has touched refuse nothing.
  const examples = USER_GLOBAL_TPL['G-assertions.md']!;
  put('.env', 'PRIVATE KEY');
  git('add', '.env');
  put('brain/G-assertions.md', examples);
  expect(judge(own)).toEqual([]);
  put('brain/G-assertions.md', `${examples}- \`a.ts\` 禁止出现 \`1\``);
  expect(judge(own)).toEqual(['a.ts 禁止出现 1']);
  // One altered example makes the whole file count as the user's own: the rules about `.env` apply
  // now, though only the line with `package.json` was changed.
  put('brain/G-assertions.md', examples.replace('`package.json`', '`package-lock.json`'));
  expect(judge(own)).toEqual(['改了 .env，必须同步 .env.example', '.env 禁止出现 PRIVATE KEY']);
  put('brain/G-assertions.md', '- 改了 `a.ts` → 必须同步 `b.ts`');

  git('commit', '-qm', 'x', '--no-verify');
  // `MERGE_HEAD` is how git marks a merge in progress. The same change of `a.ts` without `b.ts`
  // was refused above.
  git('update-ref', 'MERGE_HEAD', 'HEAD');
  put('a.ts', '2');
  git('add', 'a.ts');
  expect(judge(own)).toEqual([]);
});

const time = (minutesAgo: number) => new Date(Date.now() - minutesAgo * 60_000).toISOString();
/**
 * The path differs from `src/a.ts` in case and slashes on purpose, as both must mean the same
 * file. The `/` of the task's id becomes `_` in the name of its ticket.
 */
const lock = (fields: object = {}) => ({
  locks: [{ task_id: 'c/1', files: ['SRC\\a.ts'], opened_at: time(30), heartbeat_at: time(1), ...fields }],
});
/** Of the task that holds the lock. */
const putTicket = (steps: object, more: object = {}) =>
  put('.vqr/tickets/.ticket-c_1.json', { steps: { '1_lock': { done: true }, ...steps }, ...more });
const LOG = `开发文档/01-变更日志/变更日志-${today}.md`;
const PLAN = `开发文档/01-变更日志/${today}.登录.3qa.md`;

it('holds a task to its plan, its lock and its change log', () => {
  put('src/a.ts', 'x', 10);
  put('src/b.ts', 'x', 10);
  git('add', 'src');
  expect(judge()).toEqual([]);

  put('.vqr/locks.json', lock());
  expect(judge()).toEqual([
    '不在开工锁声明的文件里：src/b.ts',
    '没有当天的预案文件（开发文档/01-变更日志/日期.任务名.3qa.md）',
    '变更日志里没有写：src/a.ts、src/b.ts',
  ]);

  // A lock may also declare a file by its absolute path; the first reason is then gone and the
  // missing plan moves up.
  put('.vqr/locks.json', lock({ files: ['SRC\\a.ts', join(root, 'src', 'b.ts')] }));
  expect(judge()[0]).toMatch(/^没有当天的预案文件/);

  git('rm', '-q', '--cached', 'src/b.ts');
  put(LOG, '| src/a.ts | 改 | 登录 |');
  // The plan is 5 minutes old and the code 10, so the code came first. The ticket below puts the
  // preflight 20 minutes back, which is before the code and settles it.
  put(PLAN, '调用链：无；修复策略：改登录；验证方案：跑测试', 5);
  git('add', '开发文档');
  expect(judge()).toEqual(['先改了代码才写预案：src/a.ts 比预案还早']);
  putTicket({ '4_preflight': { done: true, at: time(20) } });
  expect(judge()).toEqual([]);
  rmSync(join(root, LOG));
  putTicket({ '4_preflight': { done: true, at: time(20) }, '8_changelog': { done: true, skipped: true } });
  expect(judge()).toEqual([]);
});

it("judges the user's own commits by the assertions alone when nobody is at work", () => {
  put('mine.ts', '');
  git('add', 'mine.ts');
  const waiting = { soft: true };
  const finished = { session: { progress: '12/12' } };
  // One minute past two hours without a heartbeat.
  const abandoned = { heartbeat_at: time(121) };
  for (const state of [waiting, finished, abandoned]) {
    put('.vqr/locks.json', lock(state));
    expect(judge()).toEqual([]);
  }
  // A chat about something else has created a file.
  put('.vqr/locks.json', lock());
  // `JSON.stringify` leaves out undefined, so this ticket has no lock step at all.
  putTicket({ '1_lock': undefined });
  expect(judge()).toEqual([]);
  // It has committed, and goes on with the last stations.
  putTicket({}, { _last_git_commit: { sha: 'a' } });
  expect(judge()).toEqual([]);
});

it('lets a commit through when the gate itself fails', () => {
  // A number in place of the list makes the check itself break. It must then say so and exit with
  // 0, or a broken gate would block every commit.
  put('.vqr/locks.json', lock({ files: 5 }));
  put('a.ts', '');
  git('add', 'a.ts');
  const run = spawnSync('python3', [GATE], { cwd: root, encoding: 'utf8' });
  expect(run.stdout).toContain('[闸门] 检查自己出错，放行：');
  expect(run.status).toBe(0);
});
