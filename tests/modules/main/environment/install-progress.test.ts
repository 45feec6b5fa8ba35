import { expect, it, vi } from 'vitest';
import { createLineRelay, tellPage } from '../../../../app/modules/main/environment/install-progress';

it('passes a program’s output on in whole lines, and what it redraws as such', () => {
  const lines: string[] = [];
  const relay = createLineRelay(line => lines.push(line));
  const output = Buffer.from('安装\r\n\n  10%\r  20%\r\n\r30%\nEnd');
  for (const byte of output) relay.write(Buffer.from([byte]));
  expect(lines).toEqual(['安装', '\r10%\r  20%', '\r30%']);
  relay.end();
  expect(lines.at(-1)).toBe('End');
});

it('goes on when the page has gone', () => {
  const sender = { isDestroyed: () => false, send: vi.fn() };
  const tell = tellPage({ sender } as never);
  tell('[安装] Git');
  sender.isDestroyed = () => true;
  tell('[DONE] Git');
  expect(sender.send.mock.calls).toEqual([['install-progress', '[安装] Git']]);
});
