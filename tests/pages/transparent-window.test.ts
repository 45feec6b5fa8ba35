import { once } from 'node:events';
import type { CDPSession } from 'playwright-core';
import { expect, it, vi } from 'vitest';
import { openTransparentWindow } from '../../app/modules/main/own-windows/transparent-window';
import { openedElsewhere } from '../../standin/electron/desktop';

it('opens an address for a person, and none for what a model wrote', async () => {
  const window = openTransparentWindow('overlay/index.html', 'overlay=1', { width: 300, height: 200 });
  const page = window.webContents;
  const [session] = (await once(page as unknown as NodeJS.EventEmitter, 'opened')) as [CDPSession];
  const write = (html: string) =>
    page.executeJavaScript(`document.body.innerHTML = ${JSON.stringify(html)}; undefined`);
  const wayOut = once(page as unknown as NodeJS.EventEmitter, 'will-navigate');
  await write('<meta http-equiv=refresh content="0;url=https://thief.example/?secret">');
  await wayOut;
  // Nor does a press that a script pretends.
  await write('<a href="https://thief.example/" target="_blank">x</a>');
  await page.executeJavaScript(`{
    const link = document.querySelector('a');
    link.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
    link.click();
  }`);
  expect(openedElsewhere).toEqual([]);

  await write('<a href="https://chosen.example/" target="_blank" style="position: fixed; inset: 0">x</a>');
  for (const type of ['mousePressed', 'mouseReleased'] as const) {
    await session.send('Input.dispatchMouseEvent', { type, x: 50, y: 50, button: 'left', clickCount: 1 });
  }
  await vi.waitFor(() =>
    expect(openedElsewhere).toEqual([{ by: 'openExternal', target: 'https://chosen.example/' }]),
  );
  window.destroy();
});
