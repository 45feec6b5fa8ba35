// Uses the clipboard, which another program may be holding for a moment.
import { sleep } from '../../../common/sleep';

const TRIES = 3;
const PAUSE_MS = 100;

export class ClipboardBusy extends Error {}

export async function withFreeClipboard<Result>(use: () => Promise<Result>): Promise<Result> {
  for (let tries = 1; ; tries++) {
    try {
      return await use();
    } catch {
      if (tries === TRIES) throw new ClipboardBusy('剪贴板被占用');
    }
    await sleep(PAUSE_MS);
  }
}
