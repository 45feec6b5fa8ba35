// The pictures of the screen from which a person frames something. What can't be taken is null.
import { screen } from 'electron';
import type { FrozenScreen } from '../../../channels/recorder';
import { attempt } from '../../../common/attempt';
import type { Region } from '../../../common/recorded-script';
import { sleep } from '../../../common/sleep';
import { captureSpawn } from '../gui/helper-picture';
import * as replayHost from '../gui/rpa_replay_host';
import type { logicalToPhysRect } from '../gui/screen-map';

/** Until then a menu that was just closed may still be seen. */
const SETTLE_MS = 150;

/** The resident helper takes pictures at once, but it needs a moment to come up. */
export const warm = (): void => attempt(() => replayHost.ensure());

export async function capture(left: number, top: number, width: number, height: number) {
  const picture = replayHost.isRunning() ? await replayHost.capture(left, top, width, height) : null;
  return picture || captureSpawn(left, top, width, height);
}

/** The whole primary display. */
export async function freezeScreen(
  toPhysical: typeof logicalToPhysRect,
  delayMs = SETTLE_MS,
): Promise<FrozenScreen | null> {
  await sleep(delayMs || SETTLE_MS);
  try {
    const { x, y, width, height } = screen.getPrimaryDisplay().bounds;
    const place = toPhysical(x, y, width, height);
    const base64 = place && (await capture(place.x, place.y, place.w, place.h));
    return base64 ? { base64, capX: place.x, capY: place.y, capW: place.w, capH: place.h } : null;
  } catch {
    return null;
  }
}

/** A part of a picture. */
export async function cropFrozen(base64: string, { x, y, width, height }: Region): Promise<string | null> {
  try {
    const { default: sharp } = await import('sharp');
    const part = { left: x, top: y, width: Math.max(1, width), height: Math.max(1, height) };
    const png = await sharp(Buffer.from(base64, 'base64')).extract(part).png().toBuffer();
    return png.toString('base64');
  } catch {
    return null;
  }
}
