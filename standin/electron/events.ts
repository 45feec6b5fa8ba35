// Events as Electron gives them to listeners.
import type { EventEmitter } from 'node:events';
import type { Event } from 'electron';

/** An event whose default a listener can prevent; `details` become members of it. */
export function preventable<Details extends object>(details: Details = {} as Details): Event<Details> {
  const event = {
    ...details,
    defaultPrevented: false,
    preventDefault: () => {
      event.defaultPrevented = true;
    },
  };
  return event;
}

/** Emits what the browser reports: a listener's exception is the program's own and must not reach the browser's code. */
export function announce(emitter: EventEmitter, name: string, ...args: unknown[]): boolean {
  try {
    return emitter.emit(name, ...args);
  } catch (error) {
    setImmediate(() => {
      throw error;
    });
    return true;
  }
}
