// Takes the key combination that is pressed in its window.
import type { RecorderChannels } from '../../../channels/recorder-pages';
import { byId, create } from '../elements';

/**
 * Collects the keys pressed in the window and submits them, joined by '+', shortly after a release
 * or at a click on the button. Each keydown adds a normalized name to captured and redraws the
 * list; a keyup starts a timer, which a newly added key calls off by clearing released. Submitting
 * and cancelling both go through finish, which lets one answer out and then closes the window.
 */
declare const recorder: RecorderChannels<'keycap'>;

const MOD_MAP: Record<string, string> = { Control: 'ctrl', Alt: 'alt', Shift: 'shift', Meta: 'win' };
const KEY_ALIAS: Record<string, string> = {
  ' ': 'space',
  Enter: 'enter',
  Tab: 'tab',
  Backspace: 'backspace',
  Delete: 'delete',
  ArrowUp: 'up',
  ArrowDown: 'down',
  ArrowLeft: 'left',
  ArrowRight: 'right',
  Home: 'home',
  End: 'end',
  PageUp: 'pageup',
  PageDown: 'pagedown',
};
/**
 * Matches F keys and single characters; the u flag makes a character outside the basic plane count
 * as one. Longer names such as CapsLock fail, and normKey then gives undefined.
 */
const PLAIN = /^(?:F\d{1,2}|.)$/su;
/** How long after a release another key may still join. */
const SETTLED_MS = 200;

/** Keys without a name can't be recorded. */
const normKey = (key: string): string | undefined =>
  MOD_MAP[key] ?? KEY_ALIAS[key] ?? (PLAIN.test(key) ? key.toLowerCase() : undefined);

let captured: string[] = [];
let released = false;
let answered = false;

const ok = byId<HTMLButtonElement>('ok');

function show(): void {
  const keys = captured.map(name => create('kbd', {}, name.toUpperCase()));
  const joined = keys.flatMap((key, index) => (index ? [' + ', key] : [key]));
  byId('keys').replaceChildren(...(keys.length ? joined : ['等待按键…']));
  ok.disabled = keys.length === 0;
}

/** The first answer counts. */
async function finish(answer: () => Promise<unknown>): Promise<void> {
  if (answered) return;
  answered = true;
  // A failed request is swallowed, so the window closes all the same.
  await answer().catch(() => {});
  window.close();
}

function submit(): void {
  if (captured.length) void finish(() => recorder.invoke('rpa-keycap-submit', captured.join('+')));
}

const cancel = () => void finish(() => recorder.invoke('rpa-keycap-cancel'));

window.addEventListener('keydown', event => {
  // Keeps Tab from moving the focus and Enter from pressing a button, so that both can be
  // recorded.
  event.preventDefault();
  if (event.key === 'Escape') return cancel();
  const name = normKey(event.key);
  // A held key repeats its keydown. Returning before released is cleared keeps such repeats from
  // calling off a pending submit.
  if (!name || captured.includes(name)) return;
  // Modifiers go to the front whatever the order of pressing: A and then Control still gives
  // ctrl+a.
  captured = event.key in MOD_MAP ? [name, ...captured] : [...captured, name];
  released = false;
  show();
});

window.addEventListener('keyup', event => {
  event.preventDefault();
  if (!captured.length) return;
  released = true;
  // The flag is looked at when the time is up, not now. A new key within 200 ms has set it to
  // false by then, and nothing is sent until the next release.
  setTimeout(() => released && submit(), SETTLED_MS);
});

ok.addEventListener('click', submit);
byId('cancel').addEventListener('click', cancel);
show();
