// What the model reads of commands that agents use every day, run by the real PowerShell.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { resolvePwshPath } from '../../../../app/modules/main/processes/pwsh-resolver';
import exec from '../../../../app/modules/main/tools/exec';
import { onLinux } from '../../../on-linux';
import { realPowerShell } from '../../../real-powershell';

const folder = realpathSync.native(mkdtempSync(join(tmpdir(), 'agent-')));
// In wine it isn't there.
process.env['PATH'] += delimiter + dirname(process.execPath);

/** The end, then all that the command and the tool say, without line breaks. */
async function reply(command: string) {
  const name = process.platform === 'win32' ? 'powershell.exe' : 'powershell';
  resolvePwshPath({ configured: join(realPowerShell!, name) });
  const result = await exec.run({ command, workdir: folder }, { permissionLevel: 'danger-full-access' });
  const { success, exitCode, code, stdout, stderr, error } = result as Record<string, unknown>;
  const says = [stdout, stderr, (error as Error | undefined)?.message].join(' ').replace(/\s+/g, ' ').trim();
  return { end: `${success ? 'success' : 'failure'} ${code ?? exitCode}`, says };
}

const SUCCESS = 'success 0';
const FAILURE = 'failure TOOL_ERROR';

describe.skipIf(!realPowerShell)('the model learns how a command ended and what it printed', () => {
  it.concurrent.each([
    ['node -e "process.exit(3)"', FAILURE, /^❌ 命令执行失败（退出码 3）$/],
    ['node -e "process.exit(3)"; "done"', SUCCESS, /^done$/],
    [`node -e "console.error('warning')" 2>&1`, SUCCESS, /^warning$/],
    // A table is still being printed when the line ends.
    [
      '[pscustomobject]@{ Age = 7 }; Get-Item nosuch',
      FAILURE,
      /^Age --- 7 .*（最后一行）：Cannot find path '[^']+nosuch'/,
    ],
    [
      'Set-StrictMode -Version Latest; gti status',
      FAILURE,
      /（最后一行）：The term 'gti' is not recognized.*【失败诊断】命令不存在/,
    ],
    ['Remove-Item nosuch -ErrorAction SilentlyContinue', SUCCESS, /^$/],
    [
      'Get-Content missing.log | Select-String error',
      FAILURE,
      /（最后一行）：Cannot find path '[^']+missing\.log'/,
    ],
    ["Set-Content t.js 'console.log(42)'; node t.js; Remove-Item t.js", SUCCESS, /^42$/],
    [`'中文 ✅'; node -p "'中文 ✅'"`, SUCCESS, /^中文 ✅ 中文 ✅$/],
    ['using namespace System.IO\n[Path]::GetFileName("a/b")  # the name', SUCCESS, /^b$/],
    [
      "echo 'it's'",
      'failure 1',
      /^PowerShell 读不懂这条命令，没有执行：The string is missing the terminator/,
    ],
    [
      'cd .\ngit blame -L1,3 a.js',
      'failure 1',
      /没有执行：Missing argument in parameter list\.（第 2 行「git blame -L1,3 a\.js」；/,
    ],
    ['"node" -p 1 2>&1', 'failure 1', /Unexpected token '-p'.*带引号的程序路径前面要加 &/],
    ['python - <<EOF\nprint(1)\nEOF', 'failure 1', /PowerShell 没有 <<EOF：/],
    [
      'PORT=80 node a.js',
      FAILURE,
      /'PORT=80' is not recognized[^【]*【失败诊断】PowerShell 不这样设环境变量/,
    ],
    ['if ($true) { echo 1', 'failure 1', /没有执行：Missing closing '}'/],
    ['class Dog { [int]$Age = 7 }; [Dog]::new().Age', SUCCESS, /^7$/],
  ])('%s', async (command, end, says) => {
    expect(await reply(command)).toEqual({ end, says: expect.stringMatching(says) });
  });

  it.runIf(process.platform === 'win32')('of long names in a table', async () => {
    const path = `C:\\${'a'.repeat(200)}`;
    expect((await reply(`[pscustomobject]@{ FullName = '${path}' }`)).says).toBe(`FullName -------- ${path}`);
  });

  it.runIf(process.platform === 'win32')('of a program that was installed meanwhile', async () => {
    const programs = mkdtempSync(join(tmpdir(), 'installed-'));
    writeFileSync(join(programs, 'newtool.cmd'), '@echo works');
    expect((await reply('newtool')).says).toContain('【失败诊断】命令不存在');
    execFileSync('reg', ['add', 'HKCU\\Environment', '/v', 'Path', '/d', programs, '/f']);
    expect((await reply('newtool')).says).toMatch(
      /is not recognized[^【]*【失败诊断】[^【]*请把同一条命令再试一次$/,
    );
    execFileSync('reg', ['delete', 'HKCU\\Environment', '/v', 'Path', '/f']);
    // In wine PowerShell itself doesn't look into every folder of PATH.
    expect(await reply('cmd /c newtool')).toEqual({ end: SUCCESS, says: 'works' });
  });

  onLinux('of git and of a search', async () => {
    execFileSync('git', ['init', '--quiet'], { cwd: folder });
    writeFileSync(join(folder, 'a.txt'), 'a\n');
    execFileSync('git', ['add', '.'], { cwd: folder });
    expect(await reply('git diff --quiet nosuchbranch')).toEqual({
      end: FAILURE,
      says: expect.stringMatching(/（退出码 128） 真正的原因（最后一行）：fatal: /),
    });
    const differs = await reply('Set-Content a.txt b; git diff --quiet');
    expect(differs).toEqual({ end: SUCCESS, says: expect.stringContaining('有差异') });
    writeFileSync(join(folder, '配置.txt'), '');
    const commits = await reply(
      "git add .; git -c user.name=a -c user.email=a@a commit -qm 'first'; git -c user.name=a -c user.email=a@a commit --amend",
    );
    expect(commits).toEqual({ end: SUCCESS, says: expect.stringMatching(/first .* 配置\.txt/) });
    const gate = join(folder, '.git', 'hooks', 'pre-commit');
    writeFileSync(gate, '#!/bin/sh\necho "[闸门] 通过（2/2）"\n', { mode: 0o755 });
    const isClean = await reply('git -c user.name=a -c user.email=a@a commit -m x');
    expect(isClean.says).toContain('真正的原因（最后一行）：nothing to commit, working tree clean');
    const finds = await reply('Get-Content a.txt | grep a');
    expect(finds).toEqual({ end: 'success EMPTY', says: expect.stringContaining('没有匹配到任何内容') });
  });
});
