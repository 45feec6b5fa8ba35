// Follows what the page of a window loads, and announces it the way Electron does.
import { type EventEmitter, once } from 'node:events';
import type { CDPSession } from 'playwright-core';
import { announce, preventable } from './events';

/** The network's codes for failed loads, as far as pages meet them; others count as a plain failure. */
const FAILURE_CODES: Record<string, number> = {
  ERR_ABORTED: -3,
  ERR_TIMED_OUT: -7,
  ERR_ACCESS_DENIED: -10,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_CONNECTION_FAILED: -104,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_ADDRESS_UNREACHABLE: -109,
};

/** What became of a document's request: the server's status, or the browser's reason such as `ConnectionRefused`. */
export type Outcome = number | string;

const describeFailure = (reason: Outcome) => `ERR${`${reason}`.replace(/[A-Z]/g, '_$&').toUpperCase()}`;

export class Navigation {
  mainFrame = '';
  url = '';
  loading = false;
  #refused = '';
  readonly #outcomes = new Map<string, Outcome>();

  constructor(readonly contents: EventEmitter) {}

  noteOutcome = (frame: string, outcome: Outcome) => void this.#outcomes.set(frame, outcome);

  /** Whether a listener has refused the navigation that this request belongs to. */
  refuses = (frame: string, url: string) => frame === this.mainFrame && url === this.#refused;

  /** Follows the page itself, or one that is embedded in a frame of it. */
  async follow(session: CDPSession, frame?: string): Promise<void> {
    this.mainFrame = frame ?? (await session.send('Page.getFrameTree')).frameTree.frame.id;
    const isMain = (frame: string) => frame === this.mainFrame;

    session.on('Page.frameRequestedNavigation', ({ frameId, url, disposition }) => {
      if (isMain(frameId) && disposition === 'currentTab') this.#ask(url);
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      this.#arrive(frame.id, frame.url + (frame.urlFragment ?? ''), frame.unreachableUrl);
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (isMain(frameId)) this.url = url;
    });
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (isMain(frameId)) this.loading = true;
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (isMain(frameId)) this.stop();
    });
    if (frame) return;
    session.on('Page.domContentEventFired', () => announce(this.contents, 'dom-ready', preventable()));
    // Also for the page that tells of a failed load.
    session.on('Page.loadEventFired', () => announce(this.contents, 'did-finish-load', preventable()));
    await session.send('Page.enable');
  }

  #ask(url: string): void {
    this.#refused = this.#isPrevented('will-navigate', url) ? url : '';
  }

  /** A page that asks before it is left stays, without a word, unless a listener lets it go. */
  askToLeave(session: CDPSession, frame: string, url: string): void {
    const event = preventable();
    announce(this.contents, 'will-prevent-unload', event);
    session.send('Page.handleJavaScriptDialog', { accept: event.defaultPrevented }).catch(() => {});
    if (event.defaultPrevented || frame !== this.mainFrame) return;
    this.url = url;
    this.stop();
  }

  /** Whether a listener keeps the page from an address that the server sends it on to. */
  refusesRedirect = (url: string) => this.#isPrevented('will-redirect', url);

  #isPrevented(name: string, url: string): boolean {
    const event = preventable({ url, isSameDocument: false, isMainFrame: true, frame: null });
    announce(this.contents, name, event, url);
    return event.defaultPrevented;
  }

  #arrive(frame: string, url: string, unreachable?: string): void {
    const isMainFrame = frame === this.mainFrame;
    const outcome = this.#outcomes.get(frame) ?? 'Failed';
    this.#outcomes.delete(frame);
    if (isMainFrame) this.url = unreachable ?? url;
    if (unreachable !== undefined) {
      const description = describeFailure(outcome);
      const code = FAILURE_CODES[description] ?? -2;
      announce(this.contents, 'did-fail-load', preventable(), code, description, unreachable, isMainFrame);
    } else if (isMainFrame) {
      const status = typeof outcome === 'number' ? outcome : -1;
      announce(this.contents, 'did-navigate', preventable(), url, status, '');
    }
  }

  /** The program itself goes to an address: it holds at once, and no listener is asked about it. */
  begin(url: string): void {
    this.url = url;
    this.loading = true;
    this.#refused = '';
  }

  /** Also when the page goes, so that nobody waits for it any longer. */
  stop(): void {
    this.loading = false;
    announce(this.contents, 'did-stop-loading');
  }

  async load(session: CDPSession, url: string): Promise<void> {
    const stopped = once(this.contents, 'did-stop-loading');
    const { errorText } = await session.send('Page.navigate', { url, frameId: this.mainFrame });
    await stopped;
    if (errorText) throw new Error(`${errorText.replace('net::', '')} loading '${url}'`);
  }

  async settled(): Promise<void> {
    if (this.loading) await once(this.contents, 'did-stop-loading');
  }
}
