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

/** A view of another page is a frame, which the main process then finds by its name. */
function embed(view: Element, changes: MutationRecord[]): void {
  const frame = document.createElement('iframe');
  // It begins with its first address, and is deaf to others until it is there.
  const addresses = changes.filter(({ target }) => target === view).map(({ oldValue }) => oldValue);
  frame.dataset['start'] = [...addresses, view.getAttribute('src')].find(address => address) ?? '';
  frame.name = `electron-guest-${crypto.randomUUID()}`;
  frame.style.cssText = 'flex: 1; width: 100%; height: 100%; border: 0; background: #fff;';
  frame.setAttribute('sandbox', 'allow-scripts allow-same-origin allow-forms allow-modals allow-popups');
  frame.addEventListener('load', () => {
    if ('getWebContentsId' in view) view.dispatchEvent(new Event('dom-ready'));
  });
  view.attachShadow({ mode: 'open' }).append(frame);
}

function showViews(changes: MutationRecord[]): void {
  for (const view of document.querySelectorAll('webview')) if (!view.shadowRoot) embed(view, changes);
  for (const { target, type } of changes) {
    if (type !== 'attributes' || !(target instanceof Element) || !('getWebContentsId' in target)) continue;
    target.shadowRoot!.querySelector('iframe')!.src = target.getAttribute('src')!;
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
  new MutationObserver(changes => {
    lendOrigin();
    showViews(changes);
  }).observe(document, {
    subtree: true,
    childList: true,
    attributeFilter: ['src'],
    attributeOldValue: true,
  });
}
