// The page's own side of the bridge: puts what the bridge exposes among the page's globals, read-only.
import { linkWorlds } from './world-link';

/** Names the events between the two worlds; set around this script when it is installed. */
declare const linkName: string;

function freeze(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value;
  for (const member of Object.values(value)) freeze(member);
  return Object.freeze(value);
}

if (window === window.top) {
  linkWorlds(window, `${linkName}-page`, `${linkName}-bridge`, (name, api) => {
    Object.defineProperty(window, name, { value: freeze(api), enumerable: true });
  });
}
