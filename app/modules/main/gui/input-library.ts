// The library behind wheel, keys and the middle mouse button. It is loaded when it is needed: a machine without it has
// all the rest.

export const inputLibrary = () => require('robotjs') as typeof import('robotjs');

/** What the library calls a key that has several names; any other name it gets unchanged. */
const KEY_ALIAS = new Map([
  ['ctrl', 'control'],
  ['win', 'command'],
  ['windows', 'command'],
  ['super', 'command'],
  ['cmd', 'command'],
  ['esc', 'escape'],
]);

export function keyNamed(key: unknown): string {
  const name = String(key ?? '')
    .trim()
    .toLowerCase();
  return KEY_ALIAS.get(name) ?? name;
}

/** Types into whatever has the keyboard. The library's own way for texts cuts characters beyond 16 bits. */
export function typeText(text: string): void {
  const { unicodeTap } = inputLibrary();
  for (let at = 0; at < text.length; at++) unicodeTap(text.charCodeAt(at));
}

/** Taps the last key while those before it are held: control, alt, shift or command. Throws for a key it doesn't know. */
export function tapKeys(keys: string[]): void {
  inputLibrary().keyTap(keys.at(-1) ?? '', keys.slice(0, -1));
}
