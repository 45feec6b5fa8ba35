// The tool that starts a program, opens a file or a web address, and looks whether its process appears.
import { type Launched, lookOutFor } from '../gui/launched';
import { refusal } from '../gui/refusal';
import { startLine } from '../gui/start-line';
import type { ModelWindow } from '../gui/window-target';
import { type ChildRun, runChild } from '../processes/run-child';
import { _dangerousActionBlock } from '../shell-tool/danger/danger-check';
import { defineTool } from './tool-sdk';

/**
 * Starts a program, a file or an address through cmd and judges the outcome by the process and
 * window that show up. The input passes through `startLine` and then the danger check, and either
 * can end the run with a refusal before anything is started. The lookout is set up before the
 * command and asked after it, so that it can tell a new process from one that was already there.
 * When nothing new is seen, the command's exit code and output serve to explain why.
 */
const START_MS = 5000;
const LONG_START_MS = 60_000;

export default defineTool({
  name: 'workspace_launch',
  description: 'Launch an app, open a file with its default program, or open a URL.',
  risk: 'danger',
  timeoutMs: 600_000,
  concurrencySafe: false,
  parameters: {
    type: 'object',
    properties: {
      app: {
        type: 'string',
        description:
          '要启动的**应用名**（如 wechat / chrome / excel / notepad / calculator / vscode）、或 .exe **完整路径**、或一个**网址**（用默认浏览器打开）',
      },
      args: { type: 'string', description: '可选：传给该应用的命令行参数（一般不用填）' },
      wait: {
        type: 'boolean',
        description: '是否等该程序**退出后**再返回（默认 false=启动后立即返回，不等待）',
      },
    },
    required: ['app'],
  },
  async run(params, ctx) {
    const app = params.app.trim();
    if (!app) {
      return refusal(
        'MISSING_APP',
        '缺少 app 参数',
        '传要启动的应用名（如 "notepad" / "msedge" / 完整 exe 路径）。',
      );
    }
    // The danger check and the result use `line`, while cmd receives `safe`. A falsy `safe` means
    // that the input can't be passed on as a single command.
    const { line, safe } = startLine(app, params.args ?? '');
    if (!safe) {
      return refusal(
        'UNSAFE_COMMAND',
        'app 或 args 里含有会被当成另一条命令的字符',
        'workspace_launch 只启动一个程序：引号外不能有 & | < > ^，路径和网址里不能有双引号或换行。要执行命令请用 exec。',
      );
    }
    const { permissionLevel, workspaceDir, allowedCategories } = ctx ?? {};
    const runsIn = { shell: 'cmd', folder: process.cwd(), tool: 'workspace_launch' } as const;
    const verdict = _dangerousActionBlock(line, permissionLevel, workspaceDir, allowedCategories, runsIn);
    // The comparison with undefined makes a denial count whatever its text is. Below, a command
    // that merely needs approval is refused as well, because this tool can't ask for it.
    if (verdict.deny !== undefined) return refusal('DANGEROUS_COMMAND', verdict.deny, NO_SHELL);
    if (verdict.approval) {
      return refusal('NEEDS_APPROVAL', `这条启动命令会改动文件：${verdict.reason}`, NO_SHELL);
    }
    const appearance = lookOutFor(app);
    // `/d` skips AutoRun commands, `/v:off` keeps exclamation marks literal, and `/s` makes cmd
    // strip just the outer pair of quotes, so quotes inside `safe` survive. Without that pair, cmd
    // would take away quotes that belong to the command.
    const run = await runChild('cmd', ['/d', '/e:on', '/v:off', '/s', '/c', `"${safe}"`], {
      verbatim: true,
      timeoutMs: params.wait ? LONG_START_MS : START_MS,
      // What it has started goes on.
      stop: child => child.kill(),
      onStart: ctx?.registerChild,
    });
    const launched = await appearance();
    const { process: started, window, isNew } = launched;
    // Once something new has appeared, complaints of the command no longer count.
    const problem = isNew ? '' : problemOf(run);
    // `success` says that the start was attempted. `effect_verified` is true for something new,
    // null if the process is there but not new and no problem is known, and false otherwise.
    return {
      success: true,
      launched: app,
      cmd: line,
      ...(run.code !== 0 && { note: problem || OPENING }),
      stdout: run.stdout.trim(),
      stderr: run.stderr.trim(),
      // Of a program that ran before, another start may show nothing.
      effect_verified: isNew || (started && !problem ? null : false),
      effect_method: 'process-check',
      launched_process: started,
      window,
      hint: conclusion(app, launched, problem) + (window && !problem ? windowNote(window) : ''),
    };
  },
});

/** Only the shell tool can ask the user. */
const NO_SHELL =
  'workspace_launch 只用来启动程序。要执行会删除或写入文件的命令，请用 pwsh：它会先征求用户同意。';

const OPENING = '启动命令已发出，应用正在打开（start返回码非零属常见现象，通常不影响启动）。本步工作已完成';

/** Why nothing came up. A program that can't be found Windows reports in a box, which nobody sees here, and waits. */
function problemOf({ code, exceeded, stdout, stderr }: ChildRun): string {
  if (code === 0) return '';
  if (exceeded) return 'start 到时限还没有结束，也没有出现进程或窗口：Windows 很可能没有找到这个程序或文件';
  const said = stderr.trim() || stdout.trim();
  // A command that fails silently gives an empty string, which callers treat as no known problem;
  // the note then falls back to `OPENING`.
  return said && `start 报告：${said}`;
}

/**
 * The order decides: something new beats a problem, and a problem beats a process that was already
 * running, since that process doesn't prove that this start worked.
 */
function conclusion(app: string, { process, window, isNew }: Launched, problem: string): string {
  if (isNew) {
    const next = window
      ? '可以直接进行后续操作，不用截图确认。'
      : '但还没有看到它的窗口：稍等后用 window_mgmt list 确认。';
    return `【已确认启动】进程「${process}」已在运行。${next}`;
  }
  if (problem) return `【很可能没有启动】${problem}。先核对「${app}」的名字或完整路径，再重试。`;
  if (process) {
    return `【本来就在运行】「${process}」在启动之前已经开着，没有看到新的进程或窗口。先看现有的窗口能不能用，**不要重复启动**。`;
  }
  return `【暂未看到进程】命令已发出，但等待约 3.6 秒还没看到「${app}」的进程。**这通常只是"还没起来"（大型应用可能要 10 秒以上），不是失败。**请稍等后再用 process_mgmt list 确认，**不要重复调用 workspace_launch**（会开两个实例）。`;
}

const windowNote = ({ hwnd, title, rect: { x, y, width, height } }: ModelWindow) =>
  ` 窗口已就绪：「${title}」位置 (${x},${y})，大小 ${width}×${height}。要截它就传 workspace_screenshot({hwnd:"${hwnd}"})，**不要自己算 bounds**。`;
