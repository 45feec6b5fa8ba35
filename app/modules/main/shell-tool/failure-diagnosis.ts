// Likely causes of a failed command, each with the next step for the model.

import { _lastMeaningfulLine } from './failure-reason';

interface Failure {
  command: string;
  /** Both outputs and the reason without line breaks, in lower case. */
  text: string;
  exitCode: number;
}

/** "Not recognized" alone is also said of dates and numbers. */
const NO_SUCH_COMMAND =
  /is not recognized as (?:an internal or external command|(?:a|the) name of a cmdlet)|不是内部或外部命令|无法将.{1,300}识别为|command not found/i;

const says =
  (...pieces: string[]) =>
  ({ text }: Failure) =>
    pieces.some(piece => text.includes(piece));

/** As other shells set a variable: PowerShell takes it for a program. */
const SETS_VARIABLE = /^\s*(?:export\s+)?\w+=/;

export const lacksCommand = (text: string, command: string) =>
  NO_SUCH_COMMAND.test(text) && !SETS_VARIABLE.test(command);

const DIAGNOSES: readonly { applies(failure: Failure): boolean; hint: string }[] = [
  {
    applies: ({ command }) => command.split('"').length % 2 === 0,
    hint: '命令里的双引号数量是奇数（引号未闭合）——路径含空格时必须成对闭合引号，例如 dir /b "C:\\My Folder\\hyperframes"',
  },
  {
    applies: says(
      'cannot find the path',
      'cannot find the file',
      'cannot find path',
      '系统找不到指定的路径',
      '无法找到路径',
      '找不到路径',
    ),
    hint: '路径或文件不存在——请先用 ls/dir 查目标路径下到底有什么（以工具返回的清单为准），把真实存在的路径填进命令，禁止心算/猜测路径',
  },
  {
    applies: ({ command, text }) => SETS_VARIABLE.test(command) && NO_SUCH_COMMAND.test(text),
    hint: "PowerShell 不这样设环境变量——写成 $env:NAME='值'; 后面接命令",
  },
  {
    applies: ({ command, text }) => lacksCommand(text, command),
    hint: '命令不存在（不是内部或外部命令）——很可能是把 Linux 命令写进 Windows 了（rm/cat/ls 等在 Windows 不存在，Windows 对应是 del/type/dir），或该命令未安装。请改用工具清单里别的工具（删文件用 delete 工具），不要反复试同一条命令',
  },
  {
    applies: says('is not a valid statement separator', '有效语句分隔符'),
    hint: '这台电脑的 PowerShell 是 5.1，不认识 && 和 ||——依次执行用 ; 分隔；前一条成功才执行下一条写成 A; if ($?) { B }',
  },
  {
    applies: says(
      'invalid switch',
      'invalid parameter',
      '无效开关',
      '无效参数',
      'unknown option',
      'unknown switch',
    ),
    hint: '命令里有无效的开关（报"无效开关 - xxx"）——很可能是把 Linux 写法硬套到 Windows 了：本机是 Windows shell，删目录用 rmdir /s /q（或直接调 delete 工具填 path+recursive），删文件用 del /f /q，Windows 没有 rm/cat/ls 这些命令',
  },
  {
    applies: says('参数错误', '语法错误', 'the syntax of the command is incorrect', 'incorrect syntax'),
    hint: '命令语法/参数错误——检查参数拼写和分隔符（路径用双引号包住，参数间用空格分隔）',
  },
  {
    applies: says('access is denied', 'access to the path', '拒绝访问', '的访问被拒绝'),
    hint: '权限不足被拒绝访问——换到有权限的目录执行，不要动系统保护目录',
  },
  {
    applies: ({ exitCode }) => exitCode === -2,
    hint: '命令解析失败（exitCode=-2，命令根本没跑起来）——很可能是引号/特殊符号在 PowerShell 下解析崩了，禁止直接拼 ffmpeg 等长命令，改用工具或脚本文件方式',
  },
];

/** Hints on why a command failed; empty when nothing is recognised. */
export function _diagExecError(command: string, stdout: string, stderr: string, exitCode: number): string {
  if (!command) return '';
  const failure = {
    command,
    text: `${stderr} ${stdout} ${_lastMeaningfulLine(stderr)}`.toLowerCase(),
    exitCode,
  };
  const hints = DIAGNOSES.filter(({ applies }) => applies(failure)).map(({ hint }) => hint);
  return hints.length > 0 ? `【失败诊断】${hints.join('；')}` : '';
}
