// Event objects as the shell hands them to listeners.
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
