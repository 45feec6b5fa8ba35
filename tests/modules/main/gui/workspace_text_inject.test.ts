// Linux only: there the desktop is simulated.
import { readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { injectText, injectTextHumanized } from '../../../../app/modules/main/gui/workspace_text_inject';
import {
  type DesktopWindow,
  ordinaryDesktop,
  readDesktop,
  setDesktop,
} from '../../../../standin/desktop/state';
import { putPrograms } from '../../../programs';
import { answerScripts } from '../../../quick-scripts';

const TRICKY = `it's “a” \`b\` $(exit) "c" 你好 😀\r\n\ta`;
const typed = () => readDesktop().events.flatMap(event => (event.type === 'text' ? event.text : []));
const leftovers = () => readdirSync(tmpdir()).filter(name => name.startsWith('vqr_type_'));

beforeEach(() => {
  answerScripts();
  setDesktop();
});
afterEach(() => vi.unstubAllEnvs());

describe.each([
  ['programs', ''],
  ['scripts', '1'],
])('by the %s', (_name, flag) => {
  beforeEach(() => void vi.stubEnv('VQR_NATIVE_DEBUG', flag));

  it('any text arrives unchanged, at once or like a person types', async () => {
    const beats = vi.fn();
    const heart = setInterval(beats, 1);
    await injectText(TRICKY);
    clearInterval(heart);
    expect(beats, 'while a program pastes, the main process goes on').toHaveBeenCalled();
    await injectTextHumanized(TRICKY);
    expect(readDesktop()).toMatchObject({
      clipboard: TRICKY,
      events: [
        { text: TRICKY, way: 'paste' },
        { text: TRICKY, way: 'keys' },
      ],
    });
    expect(leftovers()).toEqual([]);
  });

  it('a text of any length is pasted with the line ends of Windows', async () => {
    const line = '好😀'.repeat(9000);
    await injectText(`${line}\nb\r\nc\rd`);
    expect(typed()).toEqual([`${line}\r\nb\r\nc\r\nd`]);
  });

  it('typing ends where another window comes up, unless that is a dialog of its own', async () => {
    const { windows } = ordinaryDesktop();
    const [editor] = windows as [DesktopWindow];
    const hwnd = String(editor.hwnd);
    const dialog = { ...editor, hwnd: 5, title: 'Find', owner: editor.hwnd };
    const chat = { ...editor, hwnd: 6, title: 'Chat' };
    const text = `${'a'.repeat(440)}${'b'.repeat(9)}`;
    setDesktop({ windows: [editor, dialog, chat], intruder: { hwnd: 5, after: 443 } });
    await injectTextHumanized(text, { hwnd });
    expect(typed().join('')).toBe(text);

    setDesktop({ windows: [editor, dialog, chat], intruder: { hwnd: 6, after: 3 } });
    await expect(injectTextHumanized(text, { hwnd })).rejects.toThrow(
      /^打字中断：.*「Chat」。共 449 字，已输入 3 字.*minimize", hwnd:"6"}\) 让它让开，看/,
    );
    expect(typed()).toEqual(['aaa']);
  });

  it('a long text arrives in pieces that cut neither a character nor a line break in two', async () => {
    const [first, second] = [`${'a'.repeat(439)}😀${'b'.repeat(437)}`, `\r\n${'c'.repeat(9)}`];
    const progress = vi.fn();
    await injectTextHumanized(first + second, { ctx: { progress } });
    expect(typed().join('')).toBe(first + second);
    expect(typed().map(piece => piece.length)).toEqual([439, 439, 11]);
    expect(progress).toHaveBeenCalledTimes(3);
    expect(JSON.stringify(progress.mock.calls)).not.toContain('aaa');
  });
});

it('nothing is pasted into another window than the one that was in front', async () => {
  const [editor] = ordinaryDesktop().windows as [DesktopWindow];
  setDesktop({ windows: [{ ...editor, hwnd: 6, title: 'Chat' }, editor], foreground: 6 });
  await expect(injectText('a', String(editor.hwnd))).rejects.toThrow('什么都没有输入');
  expect(typed()).toEqual([]);
});

it('nothing starts without a text', async () => {
  for (const none of [null, undefined, '']) {
    await injectText(none);
    await injectTextHumanized(none);
  }
  expect(readDesktop().events).toEqual([]);
});

it('a script that fails says why', async () => {
  vi.stubEnv('VQR_NATIVE_DEBUG', '1');
  putPrograms({ powershell: 'printf "%600s" "no keyboard" | tr " " x >&2; exit 3' });
  await expect(injectText('a')).rejects.toThrow(/^粘贴文字失败: 退出码 3 x+no/);
  await expect(injectTextHumanized('a')).rejects.toThrow(/^拟人打字失败 \(powershell exit=3\): x{500}…$/);
  expect(leftovers()).toEqual([]);
});

it.each([900, 9])(
  'a text of %i characters that takes too long fails, and nothing follows behind the gap',
  async length => {
    vi.stubEnv('VQR_NATIVE_DEBUG', '1');
    putPrograms({ powershell: 'exec sleep 60' });
    const limit = Math.min(120_000, 10_000 + 250 * length);
    const { setTimeout } = globalThis;
    const waits = vi
      .spyOn(globalThis, 'setTimeout')
      .mockImplementation(((run: () => void, ms: number, ...args: []) =>
        setTimeout(run, ms === limit ? 50 : ms, ...args)) as typeof setTimeout);
    await expect(injectTextHumanized('a'.repeat(length))).rejects.toThrow(`共 ${length} 字，从第 1 字起`);
    expect(waits.mock.calls.filter(([, ms]) => ms === limit)).toHaveLength(1);
    waits.mockRestore();
  },
);

it('after a cancel neither a script nor the next piece is typed', async () => {
  let isCancelled = false;
  const registerChild = vi.fn(child => {
    isCancelled = true;
    child.kill('SIGKILL');
  });
  const ctx = { isCancelled: () => isCancelled, registerChild };
  await expect(injectTextHumanized('a'.repeat(900), { ctx })).rejects.toThrow('已取消');
  expect(registerChild).toHaveBeenCalledTimes(1);
  expect(typed()).toEqual([]);
});
