// Puts text into the input that has the keyboard focus: at once, or key by key like a person. The text travels on a
// pipe or, for the scripts, as Base64 in their environment: any character arrives, and no process list shows it.
import { spawnSync } from 'node:child_process';
import { rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { endIfCancelled, heartbeat } from '../../../common/heartbeat';
import type { ToolContext } from '../../../common/tool-types';
import { decodeOut } from '../files/decode-out';
import { runChild } from '../processes/run-child';
import { findTypeExe, type HelperProcess, spawnType, useNative } from './native-host';
import { encodedCommand, markedScript, scriptText } from './powershell';

type Context = Partial<ToolContext> | undefined;

const PROGRAM_PASTE_MS = 10_000;
const SCRIPT_PASTE_MS = 5000;
/** As much as can be typed within the longest time for one process. */
const PIECE_LENGTH = 440;
const DETAIL_LENGTH = 500;

const typingMs = (text: string) => Math.min(120_000, 10_000 + 250 * text.length);

const environmentWith = (text: string) => ({
  ...process.env,
  VQR_TEXT: Buffer.from(text, 'utf16le').toString('base64'),
  VQR_PROGRAM: String(process.pid),
});

/** Waits for it. The clipboard keeps the text. */
export function injectText(text?: unknown): void {
  const whole = String(text ?? '');
  if (!whole || pasteByProgram(whole)) return;
  const { status, stderr, error } = spawnSync(
    'powershell',
    ['-NoProfile', ...encodedCommand(scriptText('paste-text'))],
    { env: environmentWith(whole), timeout: SCRIPT_PASTE_MS, killSignal: 'SIGKILL', windowsHide: true },
  );
  if (status === 0) return;
  const reason = error ? messageOf(error) : `退出码 ${status} ${decodeOut(stderr).trim()}`;
  throw new Error(`粘贴文字失败: ${reason}`);
}

function pasteByProgram(text: string): boolean {
  const program = useNative() && findTypeExe();
  if (!program) return false;
  const limits = { timeout: PROGRAM_PASTE_MS, killSignal: 'SIGKILL', windowsHide: true } as const;
  return spawnSync(program, ['--paste'], { input: text, ...limits }).status === 0;
}

/** A long text goes in pieces, each with a process and a time limit of its own. Fails when something doesn't type. */
export async function injectTextHumanized(text?: unknown, { ctx }: { ctx?: Context } = {}): Promise<void> {
  const whole = String(text ?? '');
  let handled = 0;
  for (const piece of piecesOf(whole)) {
    endIfCancelled(ctx);
    const isWhole = (await typeByProgram(piece, ctx)) || (await typeByScript(piece, ctx));
    handled += piece.length;
    // Behind a gap, the rest would only add to the harm.
    if (!isWhole && handled < whole.length) {
      throw new Error(
        `打字超时：共 ${whole.length} 字，第 ${handled} 字之后的都没有输入。先看输入框里实际有什么，再补上缺的部分。`,
      );
    }
  }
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

async function typeByProgram(text: string, ctx: Context): Promise<boolean> {
  const child = spawnType(text);
  if (!child) return false;
  ctx?.registerChild?.(child);
  const isTyped = await endsWell(child, typingMs(text));
  tellOfLife(ctx);
  if (!isTyped) endIfCancelled(ctx);
  return isTyped;
}

const endsWell = (child: HelperProcess, limitMs: number) =>
  new Promise<boolean>(resolve => {
    const timer = setTimeout(() => child.kill('SIGKILL'), limitMs);
    child.on('close', code => {
      clearTimeout(timer);
      resolve(code === 0);
    });
  });

/** Answers whether it got to the end in time. */
async function typeByScript(text: string, ctx: Context): Promise<boolean> {
  const random = Math.floor(Math.random() * 1_000_000);
  const file = join(tmpdir(), `vqr_type_${process.pid}_${Date.now()}_${random}.ps1`);
  writeFileSync(file, markedScript('type-text'));
  try {
    const run = await runChild('powershell', ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-File', file], {
      env: environmentWith(text),
      timeoutMs: typingMs(text),
      onStart: ctx?.registerChild,
    });
    tellOfLife(ctx);
    if (run.exceeded) return false;
    if (run.code === 0) return true;
    const detail = run.stderr.trim() || `exit code ${run.code}`;
    const shown = detail.length > DETAIL_LENGTH ? `${detail.slice(0, DETAIL_LENGTH)}…` : detail;
    throw new Error(`拟人打字失败 (powershell exit=${run.code}): ${shown}`);
  } finally {
    attempt(() => rmSync(file, { force: true }));
  }
}
