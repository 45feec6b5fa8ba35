// A page of the recorder in the installed browser. It finds the channels that it has in the program, and no others.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { PushChannels } from '../../../app/channels/recorder';
import { type RecorderPage, recorderPages } from '../../../app/channels/recorder-pages';
import { startBrowser, stopClock } from '../browser';

const folder = join(import.meta.dirname, '..', '..', '..', 'dist', 'app', 'renderer', 'recorder');
/** Runs in the page. */
function standIn({ asks, hears, answers }: { asks: string[]; hears: string[]; answers: object }) {
  const listeners: Record<string, (payload: unknown) => void> = {};
  const check = (allowed: string[], channel: string) => {
    if (!allowed.includes(channel)) throw new Error(`${channel} is not for this page`);
  };
  Object.assign(window, {
    answers,
    sent: [] as unknown[],
    close: () => (window as unknown as { sent: unknown[] }).sent.push('closed'),
    recorder: {
      async invoke(channel: string, ...args: unknown[]) {
        check(asks, channel);
        const { sent, answers } = window as unknown as { sent: unknown[]; answers: Record<string, unknown> };
        sent.push([channel, ...args]);
        if (answers[channel] === 'fails') throw new Error('no answer');
        return channel in answers ? answers[channel] : { success: true };
      },
      on(channel: string, listener: () => void) {
        check(hears, channel);
        listeners[channel] = listener;
      },
    },
    push: (channel: string, payload: unknown) => listeners[channel]!(payload),
  });
}

const page = await (await startBrowser()).newPage();
await page.setViewportSize({ width: 340, height: 520 });
await stopClock(page);

/** Takes the place of the page before it. */
export async function openPage(name: RecorderPage, query = '', answers: Record<string, unknown> = {}) {
  const { asks, hears } = recorderPages[name];
  await page.addInitScript(standIn, { asks: [...asks], hears: [...hears], answers });
  await page.goto(`${pathToFileURL(join(folder, name, 'index.html'))}?${query}`);
  const run = <Result>(script: string) => page.evaluate(script) as Promise<Result>;
  return {
    page,
    /** What the page has asked since it was last looked at. */
    sent: () => run<unknown[]>('sent.splice(0)'),
    push: <C extends keyof PushChannels>(channel: C, ...args: Parameters<PushChannels[C]>) =>
      run(`push(${JSON.stringify(channel)}, ${JSON.stringify(args[0])})`),
    answer: (channel: string, reply: unknown) => run(`answers['${channel}'] = ${JSON.stringify(reply)}`),
  };
}
