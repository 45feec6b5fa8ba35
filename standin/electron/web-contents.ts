// The page of a window.
import { EventEmitter } from 'node:events';
import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type {
  WebContents as ElectronContents,
  HandlerDetails,
  LoadFileOptions,
  NativeImage,
  Rectangle,
  webContents as realLookUp,
} from 'electron';
import type { CDPSession, ConsoleMessage, Page } from 'playwright-core';
import { app } from './app';
import { closePage, hasScreen, isOwnPage, openPage, WINDOW_ADDRESS } from './browser';
import { markDestroyed } from './destroyed';
import { announce, preventable } from './events';
import { pictureOf } from './native-image';
import { Navigation } from './navigation';
import type { PageContents } from './page-contents';
import { installPreload } from './preload-script';
import { routeRequests } from './requests';
import { toWire } from './wire';

export type WindowOpenHandler = Parameters<ElectronContents['setWindowOpenHandler']>[0];

/** What a page needs to know of its window. */
interface Host {
  isFocused(): boolean;
  /** Where on the screen it opens. */
  openingBounds(): Rectangle;
}

interface OpenPage {
  page: Page;
  session: CDPSession;
  deliver(message: string): Promise<void>;
}

const LEVELS: Record<string, [level: number, name: string]> = {
  debug: [0, 'debug'],
  warning: [2, 'warning'],
  error: [3, 'error'],
};

/** By their ids; those of embedded pages, too. */
export const contentsById = new Map<number, { isDestroyed(): boolean }>();

interface ScriptOptions {
  /** Where it runs; in the page itself when none is named. */
  world?: number | undefined;
  /** As if the user had done it. */
  userGesture?: boolean | undefined;
}

/** Fails for a result that can't be copied, such as an element of the page. */
export async function evaluate(
  session: CDPSession,
  code: string,
  { world, userGesture = false }: ScriptOptions = {},
): Promise<unknown> {
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression: code,
    awaitPromise: true,
    userGesture,
    ...(world !== undefined && { contextId: world }),
  });
  if (exceptionDetails) {
    const { description = exceptionDetails.text } = exceptionDetails.exception ?? {};
    throw new Error(description.replace(/\n {4}at .*/s, '').replace(/^Error: /, ''));
  }
  const { objectId } = result;
  if (!objectId) return result.value;
  const copy = await session.send('Runtime.callFunctionOn', {
    objectId,
    functionDeclaration: 'function () { return structuredClone(this); }',
    returnByValue: true,
  });
  if (copy.exceptionDetails) throw new Error('An object could not be cloned.');
  return copy.result.value;
}

type Clip = Rectangle & { scale: number };

export async function takePicture(session: CDPSession, clip?: Clip): Promise<NativeImage> {
  const { data } = await session.send('Page.captureScreenshot', clip && { clip });
  const { default: sharp } = await import('sharp');
  return pictureOf(sharp(Buffer.from(data, 'base64')));
}

export class WebContents extends EventEmitter implements PageContents {
  readonly id = contentsById.size + 1;
  readonly navigation = new Navigation(this);
  readonly guestFrames = new Map<string, string>();
  #page: Promise<OpenPage> | undefined;
  #devTools = false;
  #isDestroyed = false;
  /** The embedded page that the person is in: the browser doesn't tell which of the pages opens a window. */
  guestInUse = async (): Promise<{ windowOpenHandler?: WindowOpenHandler } | undefined> => undefined;
  windowOpenHandler?: WindowOpenHandler;

  constructor(
    readonly window: Host,
    readonly preload?: string,
  ) {
    super();
    contentsById.set(this.id, this);
  }

  getURL = () => this.navigation.url;
  isLoading = () => this.navigation.loading;
  isFocused = () => this.window.isFocused();
  isDestroyed = () => this.#isDestroyed;
  isDevToolsOpened = () => this.#devTools;

  /** Draws itself again whenever it has to. */
  invalidate(): void {}

  async loadURL(url: string): Promise<void> {
    this.navigation.begin(url);
    const { session } = await this.#open();
    await this.navigation.load(session, url);
  }

  loadFile(path: string, { query = {}, search = '' }: LoadFileOptions = {}): Promise<void> {
    const url = pathToFileURL(resolve(app.getAppPath(), path));
    url.search = search || new URLSearchParams(query).toString();
    return this.loadURL(url.href);
  }

  stop(): void {
    this.#use(({ session }) => session.send('Page.stopLoading'));
  }

  reload(): void {
    this.navigation.begin(this.getURL());
    this.#use(({ session }) => session.send('Page.reload'));
  }

  setWindowOpenHandler(handler: WindowOpenHandler): void {
    this.windowOpenHandler = handler;
  }

  /** Waits for a page that is still loading, as Electron does. */
  async executeJavaScript(code: string, userGesture?: boolean): Promise<unknown> {
    const { session } = await this.#open();
    await this.navigation.settled();
    return evaluate(session, code, { userGesture });
  }

  async capturePage(): Promise<NativeImage> {
    const { session } = await this.#open();
    return takePicture(session);
  }

  /** Fails at once for what can't be copied. */
  send(channel: string, ...args: unknown[]): void {
    const message = toWire({ channel, args });
    this.#use(({ deliver }) => deliver(message));
  }

  focus(): void {
    this.#use(({ session }) => session.send('Page.bringToFront'));
  }

  /** Developer tools belong to the browser's own keys; the program's wish is only noted. */
  openDevTools(): void {
    this.#devTools = true;
  }

  closeDevTools(): void {
    this.#devTools = false;
  }

  close(): void {
    this.#use(({ page, session }) => closePage(page, session));
    this.#end();
  }

  /** Does something with the page if there is one; it may go away meanwhile. */
  #use(action: (page: OpenPage) => Promise<unknown>): void {
    this.#page?.then(action).catch(() => {});
  }

  #open(): Promise<OpenPage> {
    this.#page ??= this.#openPage().catch(error => {
      this.#end();
      throw error;
    });
    return this.#page;
  }

  /** Without its page a window has nothing to show: it goes as well. */
  #end(): void {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    this.navigation.stop();
    markDestroyed(this, ['window', 'preload', 'navigation', 'guestFrames']);
    announce(this, 'destroyed');
    // The browser may still tell of a page that has gone; its listeners would use what is no more.
    this.removeAllListeners();
  }

  async #openPage(): Promise<OpenPage> {
    const { page, session } = await openPage(() => this.window.openingBounds());
    this.#watch(page, session);
    await this.navigation.follow(session);
    const [deliver] = await Promise.all([
      installPreload(session, this, this.preload),
      routeRequests(session, this),
    ]);
    this.emit('opened', session);
    return { page, session, deliver };
  }

  #watch(page: Page, session: CDPSession): void {
    const log = (type: string, message: string, lineNumber: number, sourceId: string) => {
      const [level, name] = LEVELS[type] ?? [1, 'info'];
      const details = preventable({ level: name, message, lineNumber, sourceId });
      announce(this, 'console-message', details, level, message, lineNumber, sourceId);
    };
    page.on('console', (entry: ConsoleMessage) => {
      const { url, lineNumber } = entry.location();
      log(entry.type(), entry.text(), lineNumber, url);
    });
    page.on('pageerror', error => log('error', `Uncaught ${error.name}: ${error.message}`, 0, ''));
    page.on('crash', () => {
      announce(this, 'render-process-gone', preventable(), { reason: 'crashed', exitCode: 1 });
    });
    page.on('close', () => this.#end());
    // A person answers the page's own message boxes, and the program whether a page may be left.
    page.on('dialog', dialog => {
      if (!hasScreen && dialog.type() !== 'beforeunload') dialog.dismiss().catch(() => {});
    });

    const answers: Promise<boolean>[] = [];
    session.on('Page.windowOpen', ({ url, windowFeatures }) => {
      // Only a script that asks for a window of its own gets one without the browser's bars.
      const disposition = windowFeatures.includes('toolbar') ? 'foreground-tab' : 'new-window';
      if (url !== WINDOW_ADDRESS) answers.push(this.#mayOpen({ url, disposition } as HandlerDetails));
    });
    // The browser can't be told to refuse a new window: it goes again as soon as it is there.
    page.on('popup', async popup => {
      if (!isOwnPage(popup) && !(await answers.shift())) await popup.close();
    });
  }

  async #mayOpen(details: HandlerDetails): Promise<boolean> {
    const { windowOpenHandler } = (await this.guestInUse().catch(() => undefined)) ?? this;
    return windowOpenHandler?.(details).action !== 'deny';
  }
}

export const webContents = {
  fromId(id) {
    const contents = contentsById.get(id);
    return contents?.isDestroyed() ? undefined : (contents as unknown as ElectronContents);
  },
} satisfies Partial<typeof realLookUp>;
