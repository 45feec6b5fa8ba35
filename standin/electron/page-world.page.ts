// The page's own side of the link: puts what the preload script exposes among the page's globals, read-only.
import { linkWorlds } from './world-link';

/** Names the events between the two worlds; set around this script when it is installed. */
declare const linkName: string;

/** Set around this script when it is installed: asked on the page's own origin, the main process answers for its schemes. */
declare const mediaAddress: string;

/** The browser seeks only in media of schemes that it knows. */
const KNOWN_SCHEME = /^(https?|file|blob|data):/;

function lendOrigin(): void {
  const base = location.protocol.startsWith('http') ? location.origin : 'http://electron.invalid';
  for (const media of document.querySelectorAll<HTMLSourceElement>('video[src], audio[src], source[src]')) {
    if (!KNOWN_SCHEME.test(media.src)) media.src = `${base}${mediaAddress}?${encodeURIComponent(media.src)}`;
  }
}

function freeze(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value;
  for (const member of Object.values(value)) freeze(member);
  return Object.freeze(value);
}

if (window === window.top) {
  linkWorlds(window, `${linkName}-page`, `${linkName}-preload`, (name, api) => {
    Object.defineProperty(window, name, { value: freeze(api), enumerable: true });
  });
  new MutationObserver(lendOrigin).observe(document, {
    subtree: true,
    childList: true,
    attributeFilter: ['src'],
  });
}
