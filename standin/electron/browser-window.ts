// A window of the program. What the program asks for holds at once; the browser's window follows.
import { EventEmitter } from 'node:events';
import type { BrowserWindowConstructorOptions, LoadFileOptions, Rectangle } from 'electron';
import type { CDPSession } from 'playwright-core';
import { app } from './app';
import { chooseByKey } from './application-menu';
import { hasScreen } from './browser';
import { markDestroyed } from './destroyed';
import { announceLastClosed, noteOpened, openWindows } from './ending';
import { preventable } from './events';
import { followGuests } from './guest-view';
import { checkIntegers, isInteger } from './integers';
import { screen } from './screen';
import { WebContents } from './web-contents';
import { type Placement, place, type WindowState, watchPlacement } from './window-frame';

/** What a browser window can't do, as last asked for. */
export interface Wishes {
  alwaysOnTop: boolean;
  level: string;
  ignoresMouse: boolean;
}

/**
 * In a work area of 1920 by 1040 at the origin, 800 by 600 gives x = 560 and y = 220. A window
 * larger than the area starts outside it, at a negative offset.
 */
function centred(width: number, height: number): Rectangle {
  const { workArea } = screen.getPrimaryDisplay();
  const x = workArea.x + Math.round((workArea.width - width) / 2);
  const y = workArea.y + Math.round((workArea.height - height) / 2);
  return { x, y, width, height };
}

export class BrowserWindow extends EventEmitter {
  static #lastId = 0;
  static #focused: BrowserWindow | null = null;

  /** In no promised order; on Windows the newest comes first. */
  static getAllWindows = () => [...openWindows.values()].reverse() as BrowserWindow[];
  static getFocusedWindow = () => BrowserWindow.#focused;
  static fromId = (id: number) => (openWindows.get(id) as BrowserWindow | undefined) ?? null;
  static fromWebContents = (page: unknown) =>
    BrowserWindow.getAllWindows().find(window => window.webContents === page) ?? null;

  readonly id = ++BrowserWindow.#lastId;
  readonly webContents: WebContents;
  readonly wishes: Wishes;
  /**
   * Where the window is in its normal state. What the browser reports for a maximised or minimised
   * window is not written here, so restoring finds the old place.
   */
  #bounds: Rectangle;
  /**
   * Holds until x or y changes; a mere resize keeps it, and openingBounds() then centres the new
   * size.
   */
  #isCentred: boolean;
  #visible: boolean;
  #state: WindowState = 'normal';
  #stateBeforeMinimized: WindowState = 'normal';
  #destroyed = false;
  #session: CDPSession | undefined;
  /**
   * The end of a chain of placements, so that the browser gets them one after the other and the
   * last asked for wins.
   */
  #placed: Promise<unknown> = Promise.resolve();

  constructor(readonly options: BrowserWindowConstructorOptions = {}) {
    super();
    const { x, y, show = true, alwaysOnTop = false } = options;
    // What is no whole number counts as left out.
    const width = isInteger(options.width) ? options.width : 800;
    const height = isInteger(options.height) ? options.height : 600;
    this.#isCentred = !isInteger(x) || !isInteger(y);
    this.#bounds = this.#isCentred ? centred(width, height) : { x: x!, y: y!, width, height };
    this.#visible = show;
    this.wishes = { alwaysOnTop, level: 'normal', ignoresMouse: false };
    this.webContents = new WebContents(this, options.webPreferences?.preload);
    this.webContents.once('opened', session => this.#follow(session));
    // Closing goes both ways: destroy() closes the page, and a page that goes takes its window
    // along. The check of #destroyed there ends the circle.
    this.webContents.once('destroyed', () => this.destroy());
    this.webContents.once('dom-ready', () => this.emit('ready-to-show', preventable()));
    noteOpened(this.id, this);
    if (show) this.focus();
  }

  isDestroyed = () => this.#destroyed;
  isVisible = () => this.#visible && !this.isMinimized();
  isFocused = () => BrowserWindow.#focused === this;
  isMinimized = () => this.#state === 'minimized';
  isMaximized = () => this.#state === 'maximized';
  isFullScreen = () => this.#state === 'fullscreen';
  isFocusable = () => this.options.focusable ?? true;
  isAlwaysOnTop = () => this.wishes.alwaysOnTop;
  getTitle = () => this.options.title ?? '';
  getBounds = () => ({ ...this.#bounds });
  getNativeWindowHandle = () => {
    const handle = Buffer.alloc(8);
    handle.writeBigInt64LE(BigInt(this.id));
    return handle;
  };
  getPosition = () => [this.#bounds.x, this.#bounds.y];

  /** The size of the screen is known for certain when the browser runs. */
  openingBounds(): Rectangle {
    if (this.#isCentred) this.#bounds = centred(this.#bounds.width, this.#bounds.height);
    return this.#bounds;
  }

  /**
   * Runs once, when the page has its session; until then #arrange() does nothing and changes only
   * gather in the fields. The place is worked out before #arrange() hands it over, and only then
   * are reports from the browser followed.
   */
  #follow(session: CDPSession): void {
    this.#session = session;
    followGuests(this.webContents, session);
    this.openingBounds();
    this.#arrange();
    const stop = hasScreen ? watchPlacement(session, placement => this.#adopt(placement)) : () => {};
    this.webContents.on('touched', () => this.focus());
    this.webContents.on('shortcut', key => chooseByKey(key, this));
    this.webContents.once('destroyed', stop);
  }

  /** Brings the browser's window to where this one is. A hidden window is a minimised one there. */
  #arrange(): void {
    const session = this.#session;
    if (!session) return;
    // Place and state are read when the turn comes, not when it is asked for, so a late turn uses
    // the newest. The catch keeps one failed placement from stopping all later ones.
    this.#placed = this.#placed
      .then(() => place(session, { bounds: this.#bounds, state: this.#visible ? this.#state : 'minimized' }))
      .catch(() => {});
  }

  /** Takes over what a person did to the browser's window. */
  #adopt({ bounds, state }: Placement): void {
    // A hidden window is minimised in the browser. Taking that over would overwrite #state, and
    // show() would bring back a minimised window instead of, say, a maximised one.
    if (!this.#visible) return;
    if (state === 'normal') this.#move(bounds);
    this.#enter(state);
  }

  #move(bounds: Rectangle): void {
    const before = this.#bounds;
    this.#bounds = bounds;
    this.#isCentred &&= before.x === bounds.x && before.y === bounds.y;
    if (before.x !== bounds.x || before.y !== bounds.y) this.emit('move', preventable());
    if (before.width !== bounds.width || before.height !== bounds.height) this.emit('resize', preventable());
  }

  #enter(state: WindowState): void {
    const before = this.#state;
    // A report of a state that the program itself asked for ends here, without raising events
    // again.
    if (state === before) return;
    this.#state = state;
    if (state === 'minimized') {
      this.#stateBeforeMinimized = before;
      this.blur();
      this.emit('minimize', preventable());
    }
    // From maximised to minimised and back, listeners hear 'minimize', then 'restore' and
    // 'maximize', since both tests hold on the way back.
    if (before === 'minimized') this.emit('restore', preventable());
    if (before === 'maximized' && state === 'normal') this.emit('unmaximize', preventable());
    if (state === 'maximized') this.emit('maximize', preventable());
  }

  loadURL(url: string): Promise<void> {
    return this.webContents.loadURL(url);
  }

  loadFile(path: string, options?: LoadFileOptions): Promise<void> {
    return this.webContents.loadFile(path, options);
  }

  setBounds(change: Partial<Rectangle>): void {
    checkIntegers(...Object.values(change));
    const { minWidth = 0, minHeight = 0 } = this.options;
    // Members left out keep their value. With a minWidth of 400, a width of 300 becomes 400; the
    // position is not adjusted.
    const { x, y, width, height } = { ...this.#bounds, ...change };
    this.#move({ x, y, width: Math.max(width, minWidth), height: Math.max(height, minHeight) });
    this.#arrange();
  }

  setPosition(x: number, y: number): void {
    this.setBounds({ x, y });
  }

  #change(state: WindowState): void {
    this.#enter(state);
    this.#arrange();
  }

  minimize(): void {
    this.#change('minimized');
  }

  maximize(): void {
    // A hidden window has to show first, as #arrange() keeps it minimised in the browser while
    // #visible is false.
    this.showInactive();
    this.#change('maximized');
  }

  unmaximize(): void {
    if (this.isMaximized()) this.#change('normal');
  }

  restore(): void {
    const wasMinimized = this.isMinimized();
    // A window that isn't minimised goes to normal, even from full screen. Minimising took the
    // focus away, so a minimised one gets it back below.
    this.#change(wasMinimized ? this.#stateBeforeMinimized : 'normal');
    if (wasMinimized) this.focus();
  }

  show(): void {
    this.showInactive();
    this.focus();
  }

  showInactive(): void {
    if (this.#visible) return;
    this.#visible = true;
    this.#arrange();
    this.emit('show', preventable());
  }

  hide(): void {
    if (!this.#visible) return;
    // #state stays as it is, so a maximised window comes back maximised. Listeners hear 'hide'
    // before 'blur'.
    this.#visible = false;
    this.#arrange();
    this.emit('hide', preventable());
    this.blur();
  }

  /** Changes nothing while the window doesn't show. */
  focus(): void {
    if (!this.isVisible() || !this.isFocusable()) return;
    this.moveTop();
    if (this.isFocused()) return;
    // The other window's 'blur' comes before this one's 'focus', with no window focused in
    // between.
    BrowserWindow.#focused?.blur();
    BrowserWindow.#focused = this;
    this.emit('focus', preventable());
  }

  blur(): void {
    if (!this.isFocused()) return;
    BrowserWindow.#focused = null;
    this.emit('blur', preventable());
  }

  moveTop(): void {
    this.#session?.send('Page.bringToFront').catch(() => {});
  }

  setAlwaysOnTop(flag: boolean, level = 'floating'): void {
    Object.assign(this.wishes, { alwaysOnTop: flag, level: flag ? level : 'normal' });
  }

  /** A browser window is never transparent. */
  setBackgroundColor(_color: string): void {}

  setIgnoreMouseEvents(ignore: boolean): void {
    this.wishes.ignoresMouse = ignore;
  }

  /** A listener of `close` may keep the window open. */
  close(): void {
    const event = preventable();
    this.emit('close', event);
    if (!event.defaultPrevented) this.destroy();
  }

  /**
   * Can't be prevented, unlike close(), and emits no 'close'.
   */
  destroy(): void {
    if (this.#destroyed) return;
    const { id } = this;
    this.blur();
    // Set before the page closes, because its 'destroyed' event calls this method again.
    this.#destroyed = true;
    if (!this.webContents.isDestroyed()) this.webContents.close();
    openWindows.delete(id);
    // The methods of EventEmitter itself sit further up the prototype chain and stay usable, so
    // 'closed' can still be emitted; its listeners find a window whose other members mostly throw.
    markDestroyed(this, ['options', 'wishes', 'openingBounds']);
    this.emit('closed');
    announceLastClosed(app);
  }
}
