// What the stand-in needs to know of a page to carry its messages and requests.
import type { EventEmitter } from 'node:events';
import type { Navigation } from './navigation';

export interface PageContents extends EventEmitter {
  readonly id: number;
  readonly navigation: Navigation;
  /** Frames of embedded pages, each with the profile that they use. */
  readonly guestFrames: Map<string, string>;
  send(channel: string, ...args: unknown[]): void;
}
