// Refuses a line that can't run as it is, and says why: PowerShell ends without a word on a quote or a bracket that stays
// open, and Windows doesn't start a longer line at all.
import { buildPwshArgs, resolvePwshPath } from '../processes/pwsh-resolver';
import { runChild } from '../processes/run-child';
import { readPowerShell } from './danger/read-powershell';
import { LONGEST_LINE, type Shell } from './danger/syntax-tree';
import { ifReadable } from './if-readable';

/** The first complaint of PowerShell's own parser. It comes from there since it knows the version's grammar. */
const ASK_PARSER =
  '$errors=$null;[void][Management.Automation.Language.Parser]::ParseInput($env:VQR_LINE,[ref]$null,[ref]$errors);' +
  'if($errors){$errors[0].Message;$errors[0].Extent.StartLineNumber}';
/** A busy machine may take this long to start it, and would to run the line. */
const PARSER_MS = 60_000;

/** As other shells have it. */
const HERE_DOCUMENT = /<<-?\s*['"]?\w+/;

/** For PowerShell, a text in quotes is no program. */
const QUOTED_PROGRAM = /(?:^|[;{(\n])[^\S\n]*(["'])[^"'\n]+\1 +[^\s|;)}+=,]/;

function adviceFor(command: string): string {
  if (HERE_DOCUMENT.test(command))
    return "PowerShell 没有 <<EOF：多行文本写成 @' 换行 … 换行 '@ | python -，或先用 write 写成文件再运行";
  if (QUOTED_PROGRAM.test(command)) return '带引号的程序路径前面要加 &：& "程序" 参数';
  return '检查引号和括号是否成对；单引号文本里的单引号要写两个';
}

/** An empty text lets the line pass. */
export async function unusableLine(command: string, shell: Shell | undefined): Promise<string> {
  if (shell === 'cmd' && /[\r\n]/.test(command)) return SEVERAL_LINES;
  return shell === 'powershell' ? unusableInPowerShell(command) : '';
}

/** cmd drops what follows a line break, and may end well. */
const SEVERAL_LINES =
  '后台命令只能有一行（cmd 不会运行换行后面的内容），没有执行：请先用 write 写成脚本文件再运行它，或用 && 把各行连成一行。';

async function unusableInPowerShell(command: string): Promise<string> {
  const { path } = resolvePwshPath();
  if (!path) return '';
  const length = commandLineLength([path, ...buildPwshArgs(command)]);
  if (length >= LONGEST_LINE) {
    return `命令太长，Windows 启动不了：整条命令行有 ${length} 个字符（引号转义后），最多 ${LONGEST_LINE - 1} 个。请先用 write 工具把长内容写进文件（文本或 .ps1 脚本），命令里只引用那个文件。`;
  }
  if (ifReadable(() => readPowerShell(command))) return '';
  const env = { ...process.env, VQR_LINE: command };
  const { code, stdout } = await runChild(path, buildPwshArgs(ASK_PARSER), { env, timeoutMs: PARSER_MS });
  const [, complaint, number] = (code === 0 && /^(.+?)(?:\s+(\d+))?\s*$/s.exec(stdout)) || [];
  if (!complaint) return '';
  const lines = command.split('\n');
  const place =
    number && lines.length > 1
      ? `第 ${number} 行「${lines[Number(number) - 1]?.trim().slice(0, 100)}」；`
      : '';
  return `PowerShell 读不懂这条命令，没有执行：${complaint}（${place}${adviceFor(command)}）`;
}

/** As Windows gets it: arguments with blanks in quotes, and quotes in them escaped. */
const commandLineLength = (words: string[]) =>
  words.reduce((length, word) => length + 1 + (/[\s"]/.test(word) ? quotedLength(word) : word.length), -1);

function quotedLength(word: string): number {
  const quotes = word.split('"').length - 1;
  const doubled = word.match(/(?<!\\)\\+(?="|$)/g)?.join('').length ?? 0;
  return word.length + quotes + doubled + 2;
}
