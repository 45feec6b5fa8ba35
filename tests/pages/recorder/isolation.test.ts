import { BrowserWindow } from 'electron';
import { expect, it, vi } from 'vitest';
import { push } from '../../../app/channels';
import { loadPage, pagePreferences } from '../../../app/modules/main/recorder/pages';
import { channels } from '../../channels';

it('gives a page its own channels, and nothing else of the program', async () => {
  const submitted = vi.fn((_combo: unknown) => ({ success: true as const }));
  channels.handle('rpa-keycap-submit', (_event, combo) => submitted(combo));
  const window = new BrowserWindow({ webPreferences: pagePreferences });
  await loadPage(window, 'keycap');
  const run = (script: string) => window.webContents.executeJavaScript(script);
  expect(await run(`recorder.invoke('rpa-keycap-submit', 'ctrl+c')`)).toEqual({ success: true });
  expect(submitted).toHaveBeenCalledExactlyOnceWith('ctrl+c');
  const attempts = [
    `recorder.invoke('rpa-save-session')`,
    `recorder.invoke('execute-tool', {})`,
    `recorder.on('rpa-recording-event', () => {})`,
  ];
  for (const attempt of attempts) {
    expect(await run(`(async () => ${attempt})().catch(error => error.message)`)).toContain(
      '这个页面不能使用',
    );
  }
  expect(await run('[typeof require, typeof vqrDesktop]')).toEqual(['undefined', 'undefined']);

  await loadPage(window, 'highlight');
  push(window.webContents, 'rpa-hl', { name: '登录', locked: true });
  await vi.waitFor(async () => expect(await run('document.body.textContent.trim()')).toBe('「登录」'));
  window.destroy();
});
