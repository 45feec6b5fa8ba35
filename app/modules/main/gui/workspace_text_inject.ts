// Puts text into the input that has the keyboard focus: at once, or key by key like a person. The text travels on a
// pipe or, for the script that types its short pieces, in the environment: any character arrives, and no process list
// shows it.
import { rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt';
import { endIfCancelled, heartbeat } from '../../../common/heartbeat';
import type { ToolContext } from '../../../common/tool-types';
import { failureOf, runChild } from '../processes/run-child';
import { windowInFront } from './measure-window';
import { outputOf, spawnType } from './native-host';
import { encodedCommand, markedScript, plainErrors, scriptText } from './powershell';
import { failure, wayOut } from './window-check';
import { toModelWindow, topLevelWindow } from './window-target';

type Context = Partial<ToolContext> | undefined;

const PROGRAM_PASTE_MS = 10_000;
const SCRIPT_PASTE_MS = 5000;
/** As much as can be typed within the longest time for one process. */
const PIECE_LENGTH = 440;
const DETAIL_LENGTH = 500;

const typingMs = (text: string) => Math.min(120_000, 10_000 + 250 * text.length);

/** Scripts read no other character safely. */
const encoded = (text: string) => Buffer.from(text, 'utf16le').toString('base64');

/**
 * The clipboard keeps the text, whose lines end as classic text boxes need it. Fails when another window than the given
 * one has come up meanwhile.
 */
export async function injectText(text?: unknown, hwnd?: string): Promise<void> {
  const whole = String(text ?? '').replace(/\r\n?|\n/g, '\r\n');
  if (!whole || (await pasteByProgram(whole, hwnd))) return;
  const args = ['-NoProfile', ...encodedCommand(scriptText('paste-text'))];
  const run = await runChild('powershell', args, { input: encoded(whole), timeoutMs: SCRIPT_PASTE_MS });
  const problem = failureOf(run);
  if (problem) throw new Error(`粘贴文字失败: ${problem} ${plainErrors(run.stderr)}`);
}

async function pasteByProgram(text: string, hwnd?: string): Promise<boolean> {
  const child = spawnType(text, { paste: true, hwnd });
  if (!child) return false;
  const { code } = await outputOf(child, PROGRAM_PASTE_MS);
  if (code === LOST_WINDOW) throw failure('最前面的窗口刚刚换了，所以什么都没有输入。再重试。');
  return code === 0;
}

interface TypingOptions {
  ctx?: Context;
  /** The window that the text is for: typing ends when neither it nor a dialog of its own is in front any more. */
  hwnd?: string;
}

/** How the typing of a piece ended: late is one that took too long, a number tells where its window was lost. */
type Ending = 'typed' | 'late' | number;

/** The exit code of program and script for a window that is no longer in front. They then say how far they got. */
const LOST_WINDOW = 20;

/** A long text goes in pieces, each with a process and a time limit of its own. Fails when something doesn't type. */
export async function injectTextHumanized(text?: unknown, options: TypingOptions = {}): Promise<void> {
  const whole = String(text ?? '');
  let handled = 0;
  for (const piece of piecesOf(whole)) {
    endIfCancelled(options.ctx);
    const ending = (await typeByProgram(piece, options)) ?? (await typeByScript(piece, options));
    if (typeof ending === 'number')
      throw new Error(await lostWindow(handled + ending, whole.length, options.hwnd));
    // Behind a gap, the rest would only add to the harm.
    if (ending === 'late') {
      throw new Error(
        `打字超时：共 ${whole.length} 字，从第 ${handled + 1} 字起没有输入，或只输入了一部分。先看输入框里实际有什么，再补上缺的部分。`,
      );
    }
    handled += piece.length;
  }
}

async function lostWindow(typed: number, length: number, hwnd = ''): Promise<string> {
  const window = toModelWindow(topLevelWindow(hwnd));
  const front = await windowInFront();
  const intruder = front?.title ? `，现在最前面的是「${front.title}」` : '';
  const way =
    window && front ? await wayOut(window, front) : '先用 window_mgmt({action:"list"}) 看目标窗口还在不在';
  return `打字中断：目标窗口不在最前面了${intruder}。共 ${length} 字，已输入 ${typed} 字，后面的都没有输入。${way}，看输入框里实际有什么，再补上缺的部分。`;
}

/** Neither a character nor a line break may be cut in two. */
function* piecesOf(text: string): Generator<string> {
  for (let start = 0, end: number; start < text.length; start = end) {
    end = start + PIECE_LENGTH;
    if (/^([\uD800-\uDBFF][\uDC00-\uDFFF]|\r\n)$/.test(text.slice(end - 1, end + 1))) end -= 1;
    yield text.slice(start, end);
  }
}

const tellOfLife = (ctx: Context) => ctx?.progress?.(heartbeat('workspace_type', '正在输入文字'));

/** Nothing where the program is missing or fails. */
async function typeByProgram(text: string, { ctx, hwnd }: TypingOptions): Promise<Ending | undefined> {
  const child = spawnType(text, { hwnd });
  if (!child) return undefined;
  ctx?.registerChild?.(child);
  const { code, output } = await outputOf(child, typingMs(text));
  tellOfLife(ctx);
  if (code === 0) return 'typed';
  endIfCancelled(ctx);
  return code === LOST_WINDOW ? Number(output) : undefined;
}

async function typeByScript(text: string, { ctx, hwnd = '' }: TypingOptions): Promise<Ending> {
  const random = Math.floor(Math.random() * 1_000_000);
  const file = join(tmpdir(), `vqr_type_${process.pid}_${Date.now()}_${random}.ps1`);
  writeFileSync(file, markedScript('type-text'));
  try {
    const run = await runChild('powershell', ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-File', file], {
      env: {
        ...process.env,
        VQR_TEXT: encoded(text),
        VQR_PROGRAM: String(process.pid),
        VQR_WINDOW: hwnd,
      },
      timeoutMs: typingMs(text),
      onStart: ctx?.registerChild,
    });
    tellOfLife(ctx);
    if (run.exceeded) return 'late';
    if (run.code === 0) return 'typed';
    if (run.code === LOST_WINDOW) return Number(run.stdout);
    const detail = run.stderr.trim() || `exit code ${run.code}`;
    const shown = detail.length > DETAIL_LENGTH ? `${detail.slice(0, DETAIL_LENGTH)}…` : detail;
    throw new Error(`拟人打字失败 (powershell exit=${run.code}): ${shown}`);
  } finally {
    attempt(() => rmSync(file, { force: true }));
  }
}
