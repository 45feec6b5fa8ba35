import { clipboard } from 'electron';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import clipboardTool from '../../../../app/modules/main/tools/workspace_clipboard';
import notifyTool from '../../../../app/modules/main/tools/workspace_notify';
import { changeDesktop } from '../../../../standin/desktop/state';
import { shownNotifications } from '../../../../standin/electron/desktop';
import { passShortWaits } from '../../../quick-waits';

beforeEach(passShortWaits);
afterEach(() => vi.restoreAllMocks());

it('writes a text and reads it back', async () => {
  for (const text of ['abc', '']) {
    expect(await clipboardTool.run({ text })).toMatchObject({
      ...{ success: true, set: true, text, readback: text },
      effect: { verified: true, method: 'clipboard-readback' },
    });
  }
  const write = vi.spyOn(clipboard, 'writeText');
  vi.spyOn(clipboard, 'readText').mockResolvedValue('a\r\n');
  expect(await clipboardTool.run({ text: 'a\n' })).toMatchObject({
    ...{ success: true, readback: 'a\r\n', effect_verified: false },
    hint: expect.stringMatching(/^【回读不一致】/),
  });
  expect(write).toHaveBeenCalledTimes(3);
});

const hold = (isClipboardHeld: boolean) =>
  changeDesktop(desktop => void Object.assign(desktop, { isClipboardHeld }));

it('neither writes nor reads what another program holds, and says so', async () => {
  await clipboard.writeText('full');
  hold(true);
  for (const text of ['a', '', null]) {
    expect(await clipboardTool.run({ text })).toMatchObject({
      ...{ success: false, error: { code: 'CLIPBOARD_BUSY' } },
      effect: { verified: null, method: 'none' },
    });
  }
  const { has } = clipboard;
  vi.spyOn(clipboard, 'has').mockImplementationOnce(type => {
    hold(false);
    return has(type);
  });
  expect(await clipboardTool.run()).toMatchObject({ success: true, text: 'full' });
});

it('reads text and picture', async () => {
  clipboard.clear();
  expect(await clipboardTool.run({ text: null })).toMatchObject({
    ...{ text: '', image: null },
    hint: expect.stringMatching(/^【剪贴板是空的】/),
  });
  await clipboard.writeText('abc');
  const picture = { types: ['image/png'], getType: async () => new Blob(['png']) };
  vi.spyOn(clipboard, 'read').mockResolvedValue([picture] as never);
  expect(await clipboardTool.run()).toMatchObject({
    ...{ text: 'abc', image: 'data:image/png;base64,cG5n' },
    hint: '【已读取】剪贴板当前有文字 3 字符图片。',
  });
});

it('shows a notification each time', async () => {
  expect(await notifyTool.run({ title: '报告已生成', body: 'a.pdf' })).toMatchObject({
    success: true,
    hint: expect.stringMatching(/^【已发送】/),
  });
  await notifyTool.run({ title: '' });
  expect(shownNotifications).toEqual([
    { title: '报告已生成', body: 'a.pdf' },
    { title: '', body: '' },
  ]);
});
