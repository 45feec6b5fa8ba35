// What Electron leaves of a window or page that has gone: nearly every use of it fails.
import { EventEmitter } from 'node:events';

const KEPT = ['constructor', 'isDestroyed', 'destroy'];

/** `inner` names members that only the stand-in itself uses. Listeners can still be taken off. */
export function markDestroyed(gone: EventEmitter, inner: string[]): void {
  const kept = new Set([...KEPT, ...inner, ...Object.keys(new EventEmitter())]);
  const names = [...Object.getOwnPropertyNames(Object.getPrototypeOf(gone)), ...Object.keys(gone)];
  for (const name of names.filter(name => !kept.has(name))) {
    Object.defineProperty(gone, name, {
      enumerable: false,
      get() {
        throw new TypeError('Object has been destroyed');
      },
    });
  }
}
