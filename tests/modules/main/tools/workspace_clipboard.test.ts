import { clipboard } from 'electron';
import { afterEach, expect, it, vi } from 'vitest';
import clipboardTool from '../../../../app/modules/main/tools/workspace_clipboard';
import notifyTool from '../../../../app/modules/main/tools/workspace_notify';
import { shownNotifications } from '../../../../standin/electron/desktop';
import { passShortWaits } from '../../../quick-waits';

afterEach(() => vi.restoreAllMocks());

it('writes a text and reads it back', async () => {
  for (const text of ['abc', '']) {
    expect(await clipboardTool.run({ text })).toMatchObject({
      ...{ success: true, set: true, text, readback: text },
      effect: { verified: true, method: 'clipboard-readback' },
    });
  }
  vi.spyOn(clipboard, 'readText').mockResolvedValueOnce('a\r\n').mockRejectedValueOnce(new Error());
  expect(await clipboardTool.run({ text: 'a\n' })).toMatchObject({ effect_verified: false });
  expect(await clipboardTool.run({ text: 'a' })).toMatchObject({
    ...{ success: true, readback: '', effect_verified: null },
    hint: expect.stringMatching(/^【无法确认】/),
  });
});

it('tries thrice while another program holds the clipboard', async () => {
  passShortWaits();
  const write = vi.spyOn(clipboard, 'writeText').mockRejectedValue(new Error('in use'));
  expect(await clipboardTool.run({ text: 'a' })).toMatchObject({
    ...{ success: false, set: false, text: 'a' },
    error: { code: 'CLIPBOARD_BUSY' },
    effect: { verified: null, method: 'none' },
  });
  expect(write).toHaveBeenCalledTimes(3);
});

it('reads text and picture', async () => {
  await clipboard.writeText('');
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
