// What all contents of the menu share: the line of help, entries, and the one answer that closes the window.
import type { MenuKey } from '../../../channels/recorder';
import type { RecorderChannels } from '../../../channels/recorder-pages';
import { byId, create } from '../elements';
import { icon } from '../icons';
import type { MenuChannel } from './items';

declare const recorder: RecorderChannels<'ctrl-menu'>;

export type KeyListener = (key: MenuKey) => void;

export function show(hint: string, ...content: Element[]): void {
  byId('hint').textContent = hint;
  byId('content').replaceChildren(...content);
}

/** An explanation in brackets stands back. */
export function createItem(symbol: string, text: string, choose: () => void): HTMLElement {
  const [, name = text, explanation = ''] = text.match(/^(.+?)(（.*)$/) ?? [];
  const label = create('span', {}, name, create('small', {}, explanation));
  const item = create(
    'div',
    { className: 'item' },
    icon(symbol),
    create('div', { className: 'label' }, label),
  );
  item.addEventListener('click', choose);
  return item;
}

export const tell = (channel: MenuChannel, answer: unknown): Promise<unknown> =>
  recorder.invoke(channel, answer).catch(() => {});

let answered = false;

/** A second answer would be taken for that of the next question. */
export async function finish(channel: MenuChannel, answer: unknown): Promise<void> {
  if (answered) return;
  answered = true;
  await tell(channel, answer);
  window.close();
}
