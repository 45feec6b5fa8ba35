// `<webview>`: a page within a page. Here it is a frame, which the main process reaches like any other page.
import { EventEmitter } from 'node:events';
import type { NativeImage, Rectangle } from 'electron';
import type { CDPSession } from 'playwright-core';
import { announce, preventable } from './events';
import { Navigation } from './navigation';
import {
  contentsById,
  evaluate,
  takePicture,
  type WebContents,
  type WindowOpenHandler,
} from './web-contents';

/** The page-world script gives the frames of its views names that begin so. */
export const GUEST_NAME = 'electron-guest-';

/**
 * One view's frame, driven through the session of the window's page, so its scripts must name the
 * world they run in. followGuests() creates it and keeps isGone and world up to date.
 */
class GuestContents extends EventEmitter {
  readonly id = contentsById.size + 1;
  readonly navigation = new Navigation(this);
  isGone = false;
  /** Scripts run here; a new page brings a new one. */
  world: number | undefined;
  windowOpenHandler?: WindowOpenHandler;

  constructor(
    readonly session: CDPSession,
    readonly name: string,
  ) {
    super();
    contentsById.set(this.id, this);
  }

  getURL = () => this.navigation.url;
  isLoading = () => this.navigation.loading;
  isDestroyed = () => this.isGone;

  setWindowOpenHandler(handler: WindowOpenHandler): void {
    this.windowOpenHandler = handler;
  }

  /** Runs in the page around it, which knows the view as `view`. */
  inHost = (script: string) =>
    evaluate(
      this.session,
      `(view => { ${script} })([...document.querySelectorAll('webview')]
        .find(({ shadowRoot }) => shadowRoot?.firstChild.name === ${JSON.stringify(this.name)}))`,
    );

  stop(): void {
    this.executeJavaScript('stop()').catch(() => {});
  }

  async loadURL(url: string): Promise<void> {
    this.navigation.begin(url);
    await this.navigation.load(this.session, url);
  }

  /**
   * The world is read after the wait, since a navigation that ends meanwhile brings a new one; the
   * number from before would belong to the old page.
   */
  async executeJavaScript(code: string, userGesture?: boolean): Promise<unknown> {
    await this.navigation.settled();
    return evaluate(this.session, code, { world: this.world, userGesture });
  }

  /**
   * The session pictures the whole window's page, so the view's rectangle there is asked for first
   * and serves as the cut-out.
   */
  async capturePage(): Promise<NativeImage> {
    const place = await this.inHost(
      'const { x, y, width, height } = view.getBoundingClientRect(); return { x, y, width, height };',
    );
    return takePicture(this.session, { ...(place as Rectangle), scale: 1 });
  }
}

export function followGuests(host: WebContents, session: CDPSession): void {
  const guests = new Map<string, GuestContents>();
  // Contexts can be reported before attach() has made the guest, so this keeps them for every
  // frame and attach() looks up what came early.
  const worlds = new Map<string, number>();

  async function attach(frame: string): Promise<void> {
    // The event that starts this tells no name, hence the look into the tree. Only direct children
    // of the page's main frame are found; a frame with another name is left alone.
    const { frameTree } = await session.send('Page.getFrameTree');
    const name = frameTree.childFrames?.find(child => child.frame.id === frame)?.frame.name;
    if (!name?.startsWith(GUEST_NAME)) return;
    const guest = new GuestContents(session, name);
    const params: Record<string, string> = { src: '', partition: '' };
    announce(host, 'will-attach-webview', preventable(), {}, params);
    // Read only after the listeners had params in hand, as they may fill in the partition, and
    // noted before the guest is told to load its address.
    host.guestFrames.set(frame, params['partition']!);
    guests.set(frame, guest);
    guest.world = worlds.get(frame);
    await guest.navigation.follow(session, frame);
    announce(host, 'did-attach-webview', preventable(), guest);
    // Comes after 'did-attach-webview', so that listeners can set up the guest before its first
    // address loads.
    const address = await guest.inHost(
      `view.getWebContentsId = () => ${guest.id}; return view.shadowRoot.firstChild.dataset.start;`,
    );
    if (address) await guest.loadURL(String(address));
  }

  host.guestInUse = async () => {
    if (guests.size === 0) return undefined;
    const name = await evaluate(session, 'document.activeElement?.shadowRoot?.firstChild?.name');
    return [...guests.values()].find(guest => guest.name === name);
  };
  session.on('Page.javascriptDialogOpening', ({ type, frameId, url }) => {
    const { navigation } = guests.get(frameId) ?? host;
    if (type === 'beforeunload') navigation.askToLeave(session, frameId, url);
  });
  session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
    const partition = host.guestFrames.get(parentFrameId);
    // An empty partition counts too, so the test is against undefined. Frames within a view take
    // over its partition at any depth.
    if (partition !== undefined) host.guestFrames.set(frameId, partition);
    // The page may be gone before its view is there.
    else attach(frameId).catch(() => {});
  });
  session.on('Page.frameDetached', ({ frameId, reason }) => {
    // A swapped frame lives on in another process under the same id, so its guest must stay.
    if (reason === 'swap') return;
    host.guestFrames.delete(frameId);
    const guest = guests.get(frameId);
    if (guest) guest.isGone = true;
    guests.delete(frameId);
  });
  session.on('Runtime.executionContextCreated', ({ context }) => {
    const { frameId, isDefault } = context.auxData as unknown as { frameId: string; isDefault: boolean };
    // Isolated worlds are not the page's own; taking one would make the guest's scripts miss the
    // page's variables.
    if (!isDefault) return;
    worlds.set(frameId, context.id);
    const guest = guests.get(frameId);
    if (guest) guest.world = context.id;
  });
}
