// Uses the clipboard, which another program may be holding for a moment. Electron says nothing of that: what it writes
// then has no effect, and what it reads is empty.
import { clipboard } from 'electron';
import { sleep } from '../../../common/sleep';

const TRIES = 3;
const PAUSE_MS = 100;

export class ClipboardBusy extends Error {}

async function whenFree<Result>(use: () => Promise<Result>): Promise<Result> {
  for (let tries = 1; ; tries++) {
    try {
      return await use();
    } catch {
      if (tries === TRIES) throw new ClipboardBusy('剪贴板被占用');
    }
    await sleep(PAUSE_MS);
  }
}

async function read(): Promise<string> {
  const text = await clipboard.readText();
  if (!text && (await clipboard.has('text/plain'))) throw new ClipboardBusy();
  return text;
}

/** Empty when there is no text on it. */
export const readClipboard = (): Promise<string> => whenFree(read);

/** Answers what is there then: another program may keep putting in a text of its own. */
export async function writeClipboard(text: string): Promise<string> {
  let held = '';
  const write = async () => {
    held = '';
    // An empty text would look like one that can't be read.
    await (text ? clipboard.writeText(text) : clipboard.clear());
    held = await read();
    if (held !== text) throw new ClipboardBusy();
  };
  await whenFree(write).catch(error => {
    if (!held) throw error;
  });
  return held;
}
