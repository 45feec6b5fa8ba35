// Linux only: on Windows the home folder and the root of the disk have other names.
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, win32 } from 'node:path';
import { afterAll, describe, expect, it, vi } from 'vitest';
import type { Shell } from '../../../../../app/modules/main/shell-tool/danger/syntax-tree';
import { _checkDangerous, onBlocked } from '../../../../../app/modules/main/tools/exec';

const home = mkdtempSync(join(tmpdir(), 'lines-'));
vi.stubEnv('HOME', home);
vi.stubEnv('USERPROFILE', 'C:\\Users\\me');
afterAll(() => rmSync(home, { recursive: true, force: true }));

let label = '';
onBlocked((notice: { label: string }) => {
  label = notice.label === '系统敏感目录' ? 'system folder' : notice.label.replace(/.*（(.*)）/, '$1');
});

/** Which there are; all others a command line may name in vain. */
const FOLDERS = /^(?:[CD]:\\|D:\\(?:ws|ws\\sub|other)|C:\\x|C:\\Program Files\\x)$/i;

function judge(line: string, shell: Shell): string {
  const folder = shell === 'sh' ? undefined : 'D:\\ws';
  const isFolder = (path: string) => FOLDERS.test(path);
  const verdict = _checkDangerous(line, 'workspace-write', 'D:\\ws', [], { shell, folder, isFolder });
  if (verdict.deny !== undefined) return `refused ${label}`;
  if (!verdict.approval) return 'pass';
  if (verdict.reason.startsWith('看不出')) return 'unclear';
  const target = verdict.approval.target.replace(win32.resolve('D:\\', home), 'HOME');
  return `${verdict.approval.category === 'delete-many' ? 'delete' : 'write'} ${target || 'many'}`;
}

const [, ...sections] = readFileSync(join(__dirname, 'command-lines.txt'), 'utf8').split('\n## ');

describe.each(sections.map(section => section.split('\n')))('%s', (shell, ...rows) => {
  const lines = rows.filter(row => row && !row.startsWith('//')).map(row => row.split(/ {2,}(.*)/s));
  it.each(lines)('%s: %s', (verdict, line) => {
    expect(judge(line.replaceAll('⏎', '\n'), shell as Shell)).toBe(verdict);
  });
});
