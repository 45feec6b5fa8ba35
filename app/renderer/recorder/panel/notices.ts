// What the panel says for a moment, at its lower edge.
import type { ReplayText } from '../../../channels/recorder';
import { byId, create } from '../elements';

const SHOWN_MS = 2000;
const IMAGES_MS = 3000;

const timers = new Map<HTMLElement, number>();

/** Showing it again restarts the time. */
function showFor(element: HTMLElement, milliseconds: number): void {
  clearTimeout(timers.get(element));
  element.hidden = false;
  timers.set(
    element,
    window.setTimeout(() => (element.hidden = true), milliseconds),
  );
}

export function toast(text: string, hold = SHOWN_MS): void {
  byId('toast').textContent = text;
  showFor(byId('toast'), hold);
}

/** What handlers answer, as far as every one of them does. A request may also go without an answer. */
type Reply = { success: boolean; error?: string } | null | undefined;

/** Says why something did not work. */
export function worked<R extends Reply>(reply: R, failure: string): reply is Extract<R, { success: true }> {
  if (reply?.success) return true;
  toast(`❌ ${reply?.error || failure}`);
  return false;
}

export function showReplayImages(texts: readonly ReplayText[]): void {
  const images = texts.flatMap(({ label, imageBase64, imageMime = 'image/jpeg' }) => {
    if (!imageBase64) return [];
    const image = create('img', { src: `data:${imageMime};base64,${imageBase64}`, alt: '' });
    return create('figure', {}, image, create('figcaption', {}, label ? `${label} 截图` : '截图'));
  });
  const preview = byId('images');
  preview.replaceChildren(...images);
  preview.hidden = true;
  if (images.length) showFor(preview, IMAGES_MS);
}
