// Linux only: there the desktop is simulated.
import { clipboard } from 'electron';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { buildHint, readbackAndCompare, SENTINEL } from '../../../../app/modules/main/gui/clipboard-readback';
import { clear, get, store } from '../../../../app/modules/main/gui/element-cache';
import * as freeClipboard from '../../../../app/modules/main/gui/free-clipboard';
import * as measure from '../../../../app/modules/main/gui/measure-window';
import * as inject from '../../../../app/modules/main/gui/workspace_text_inject';
import typeTool, { _injectKeys } from '../../../../app/modules/main/tools/workspace_type';
import {
  type Control,
  changeDesktop,
  type DesktopWindow,
  ordinaryDesktop,
  readDesktop,
  setDesktop,
} from '../../../../standin/desktop/state';
import { bringUp, findByHandle } from '../../../../standin/desktop/windows';
import { answerScripts } from '../../../quick-scripts';
import { passShortWaits } from '../../../quick-waits';

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  passShortWaits();
  answerScripts();
  setDesktop({ clipboard: 'the user’s own' });
});
afterEach(() => vi.restoreAllMocks());

const content = () => readDesktop().windows[0]!.controls![0]!.value;
const fill = (value: string) => {
  const { windows } = ordinaryDesktop();
  windows[0]!.controls![0]!.value = value;
  setDesktop({ windows, clipboard: 'the user’s own' });
};

it('finds the typed text in a box of the window, and leaves clipboard and numbers alone', async () => {
  clear();
  store([{ name: 'seen by the model', cx: 1, cy: 1 }]);
  fill('Hello ');
  expect(await typeTool.run({ text: 'world', windowTitle: '记事本' })).toMatchObject({
    ...{ success: true, typed: 'world', humanized: true, window: { title: '无标题 - 记事本' } },
    ...{ activate_ok: true, readback: 'Hello world', clipboard_restored: false, effect_skipped: '' },
    effect: { verified: true, method: 'uia-readback' },
    hint: expect.stringMatching(/^【已回读确认\(UI元素\)】.*大小 800×600。$/),
  });
  const unnamed = await typeTool.run({ text: '!' });
  expect(unnamed).toMatchObject({ effect_method: 'uia-readback', readback: 'Hello world!' });
  expect(unnamed).not.toHaveProperty('window');
  expect(readDesktop().clipboard).toBe('the user’s own');
  expect(get(1)).toMatchObject({ item: { name: 'seen by the model' } });
});

it('copies what an input holds that is no text box, and what is typed next does not replace it', async () => {
  setDesktop({ windows: [withCanvas({})] });
  expect(await typeTool.run({ text: 'one\n' })).toMatchObject({
    ...{ effect_verified: true, effect_method: 'clipboard-readback', readback: 'one\n' },
    hint: '【已回读确认】输入框内容与目标一致，本步已完成，**不要再截图验证**。',
  });
  expect(await typeTool.run({ text: 'two' })).toMatchObject({
    ...{ effect_verified: false, readback: 'one\ntwo' },
    hint: expect.stringContaining('输入框读到「one\ntwo」，与目标不同，但其中有目标文本'),
  });
  expect(content()).toBe('one\ntwo');
});

it('selects nothing after a cancel: the user may be typing there', async () => {
  const isCancelled = () => content() === 'one';
  expect(await typeTool.run({ text: 'one' }, { isCancelled })).toMatchObject({ success: false });
  expect(readDesktop()).toMatchObject({ clipboard: 'the user’s own', events: [{ text: 'one' }] });
});

const withEditor = (changes: Partial<DesktopWindow>, box: Partial<Control> = {}) => {
  const [editor] = ordinaryDesktop().windows as [DesktopWindow];
  const [text] = editor.controls as [Control];
  return { ...editor, ...changes, controls: [{ ...text, ...box }] };
};
/** What is written there no control tells. */
const withCanvas = (changes: Partial<DesktopWindow>, box: Partial<Control> = {}) =>
  withEditor(changes, { controlType: 'Custom', className: '', ...box });
const keys = () => readDesktop().events.filter(({ type }) => type === 'key');

it('leaves nothing selected in a box that refuses copying', async () => {
  setDesktop({ windows: [withCanvas({}, { refusesCopying: true })] });
  expect(await typeTool.run({ text: 'one' })).toMatchObject({ effect_skipped: 'ctrl-c-no-effect' });
  await typeTool.run({ text: 'two' });
  expect(content()).toBe('onetwo');
});

it.each([{ className: 'ConsoleWindowClass' }, { process: 'WindowsTerminal' }])(
  'presses no keys in a terminal: %j',
  async terminal => {
    setDesktop({ windows: [withCanvas(terminal)] });
    expect(await typeTool.run({ text: 'dir' })).toMatchObject({
      ...{ success: true, effect_verified: null, effect_skipped: 'terminal' },
      hint: expect.stringContaining('Ctrl+C 会中断'),
    });
    expect(keys()).toEqual([]);
  },
);

it('presses no keys once another window is in front, which fails where it took a part of the text', async () => {
  const windows = [withCanvas({}), withCanvas({ hwnd: 7, title: 'Chat' })];
  setDesktop({ windows, intruder: { hwnd: 7, after: 2 } });
  expect(await typeTool.run({ text: 'one' })).toMatchObject({
    success: false,
    summary: expect.stringContaining('已输入 2 字'),
  });
  setDesktop({ windows, intruder: { hwnd: 7, after: 3 } });
  expect(await typeTool.run({ text: 'one' })).toMatchObject({
    ...{ success: true, effect_verified: null, effect_skipped: 'window-lost' },
  });
  setDesktop({ windows });
  const { writeClipboard } = freeClipboard;
  vi.spyOn(freeClipboard, 'writeClipboard').mockImplementationOnce(async text => {
    changeDesktop(desktop => bringUp(desktop, findByHandle(desktop, 7)!));
    return writeClipboard(text);
  });
  expect(await typeTool.run({ text: 'one' })).toMatchObject({ effect_skipped: 'window-lost' });
  expect(keys()).toEqual([]);
});

it('means the window that was named, also when another one comes up just before the typing', async () => {
  setDesktop({ windows: [withCanvas({}), withCanvas({ hwnd: 7, title: 'Chat' })] });
  const { measureForeground } = measure;
  let looks = 0;
  vi.spyOn(measure, 'measureForeground').mockImplementation(async () => {
    const front = await measureForeground();
    if (++looks === 2) changeDesktop(desktop => bringUp(desktop, findByHandle(desktop, 7)!));
    return front;
  });
  expect(await typeTool.run({ text: 'one', windowTitle: '记事本' })).toMatchObject({
    success: false,
    summary: expect.stringContaining('已输入 0 字'),
  });
});

it('takes no old text for the new one', async () => {
  const box = (value: string, y: number): Control => ({
    ...{ controlType: 'Edit', value },
    rect: { x: 208, y, width: 300, height: 30 },
  });
  const run = async (...contents: string[]) => {
    const controls = contents.map((value, index) => box(value, 200 + 40 * index));
    setDesktop({ windows: [{ ...withEditor({}), controls }] });
    const { effect_verified, effect_skipped, readback } = await typeTool.run({
      text: '1',
      windowTitle: '记事本',
    });
    return { effect_verified, effect_skipped, readback };
  };
  // Without a focus below the pointer, the first box gets the text.
  expect(await run('2', '1')).toEqual({ effect_verified: true, effect_skipped: '', readback: '21' });
  expect(await run('', '1')).toEqual({ effect_verified: true, effect_skipped: '', readback: '1' });
  const type = vi.spyOn(inject, 'injectTextHumanized').mockResolvedValue();
  const nothing = { effect_verified: null, effect_skipped: 'same-text-before', readback: null };
  expect(await run('2', '1')).toEqual(nothing);
  expect(await run('12', '3')).toMatchObject({ effect_verified: false, readback: '12' });
  type.mockRestore();
});

it('finds several lines whatever ends them', async () => {
  fill('a\rb\r');
  expect(await typeTool.run({ text: 'c\r\nd\n', windowTitle: '记事本' })).toMatchObject({
    ...{ effect_verified: true, effect_method: 'uia-readback' },
  });
});

it('compares but for line ends and blanks behind the text', async () => {
  const compare = async (held: string, expected: string | null) => {
    const injectKeys = () => clipboard.writeText(held);
    return (await readbackAndCompare(expected, { injectKeys })).matched;
  };
  expect(await compare('a\r\nb \r\n', 'a\nb')).toBe(true);
  expect(await compare('a\rb\r', 'a\nb')).toBe(true);
  expect(await compare('\u3000', null)).toBe(true);
  expect(await compare('abc', ' abc')).toBe(false);
  expect(await compare('Abc', 'abc')).toBe(false);
});

it('says why nothing could be read', async () => {
  const injectKeys = vi.fn();
  const none = { ok: false, readback: null, matched: null };
  const attempts = [
    [{}, 'no-injectKeys', '【无法回读】no-injectKeys。如需确认，可截图一小块核对。'],
    [{ injectKeys }, 'ctrl-c-no-effect', '没生效（焦点可能不在输入框'],
    [{ injectKeys: () => Promise.reject(new Error('x'.repeat(60))) }, `exception:${'x'.repeat(50)}`, 'x。'],
  ] as const;
  for (const [options, skipped, hint] of attempts) {
    const result = await readbackAndCompare('a', options);
    expect(result).toEqual({ ...none, skipped });
    expect(buildHint(result)).toContain(hint);
  }
  expect(readDesktop().clipboard).toBe(SENTINEL);
  expect(injectKeys.mock.calls).toEqual([[['control', 'a']], [['control', 'c']]]);

  const write = vi.spyOn(clipboard, 'writeText');
  changeDesktop(desktop => void Object.assign(desktop, { isClipboardHeld: true }));
  expect(await readbackAndCompare('a', { injectKeys })).toEqual({ ...none, skipped: 'clipboard-busy' });
  expect(write).toHaveBeenCalledTimes(3);
  expect(injectKeys).toHaveBeenCalledTimes(2);
});

it('sends keys by any of their names', () => {
  expect(_injectKeys(['CTRL', 'a'])).toBe(true);
  expect(_injectKeys('Esc')).toBe(true);
  expect(_injectKeys('nonsense')).toBe(false);
  expect(readDesktop().events).toMatchObject([{ key: 'a', held: ['Control'] }, { key: 'Escape' }]);
});
