// The window on the screen that shows a page: the browser places it, and a person may move it.
import type { Rectangle } from 'electron';
import type { CDPSession } from 'playwright-core';

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export interface Placement {
  bounds: Rectangle;
  state: WindowState;
}

const POLL_MS = 250;

async function read(session: CDPSession): Promise<Placement & { windowId: number }> {
  const { windowId, bounds } = await session.send('Browser.getWindowForTarget');
  const { left: x = 0, top: y = 0, width = 0, height = 0, windowState: state = 'normal' } = bounds;
  return { windowId, bounds: { x, y, width, height }, state };
}

export async function place(session: CDPSession, { bounds, state }: Placement): Promise<void> {
  const { windowId, state: present } = await read(session);
  const set = (change: object) => session.send('Browser.setWindowBounds', { windowId, bounds: change });
  if (present !== 'normal') await set({ windowState: 'normal' });
  await set({ left: bounds.x, top: bounds.y, width: bounds.width, height: bounds.height });
  if (state !== 'normal') await set({ windowState: state });
}

/**
 * Reports what a person does to the window; the browser has no event for it. A window on its way from one place to
 * another is let arrive first. Answers a function that ends it.
 */
export function watchPlacement(session: CDPSession, report: (placement: Placement) => void): () => void {
  let reported = '';
  let last = '';
  const look = async () => {
    const { bounds, state } = await read(session);
    const now = JSON.stringify({ bounds, state });
    if (now === last && now !== reported) {
      if (reported) report({ bounds, state });
      reported = now;
    }
    last = now;
  };
  const timer = setInterval(() => look().catch(() => clearInterval(timer)), POLL_MS);
  timer.unref();
  return () => clearInterval(timer);
}
