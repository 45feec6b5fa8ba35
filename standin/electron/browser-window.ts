// A window of the program.
import { EventEmitter } from 'node:events';
import type { BrowserWindowConstructorOptions, Rectangle } from 'electron';
import { app } from './app';
import { forgetWindow, openWindows } from './ending';
import { preventable } from './events';
import { WebContents } from './web-contents';

/** What a browser window can't do and is only noted. */
export interface Traits {
  alwaysOnTop: boolean;
  level: string;
  ignoresMouse: boolean;
}

export class BrowserWindow extends EventEmitter {
  static #lastId = 0;
  static #focused: BrowserWindow | null = null;

  static getAllWindows = () => [...openWindows.values()] as BrowserWindow[];
  static getFocusedWindow = () => BrowserWindow.#focused;
  static fromId = (id: number) => (openWindows.get(id) as BrowserWindow | undefined) ?? null;
  static fromWebContents = (page: unknown) =>
    BrowserWindow.getAllWindows().find(window => window.webContents === page) ?? null;

  readonly id = ++BrowserWindow.#lastId;
  readonly webContents = new WebContents();
  readonly traits: Traits;
  #bounds: Rectangle;
  #title: string;
  #visible: boolean;
  #state: 'normal' | 'minimized' | 'maximized' | 'fullscreen' = 'normal';
  #destroyed = false;

  constructor(readonly options: BrowserWindowConstructorOptions = {}) {
    super();
    const { x = 0, y = 0, width = 800, height = 600 } = options;
    this.#bounds = { x, y, width, height };
    this.#title = options.title ?? '';
    this.#visible = options.show ?? true;
    this.traits = { alwaysOnTop: options.alwaysOnTop ?? false, level: 'normal', ignoresMouse: false };
    openWindows.set(this.id, this);
    if (this.#visible) this.focus();
  }

  loadURL = (url: string) => this.webContents.loadURL(url);

  isDestroyed = () => this.#destroyed;
  isVisible = () => this.#visible && !this.#destroyed;
  isFocused = () => BrowserWindow.#focused === this;
  isMinimized = () => this.#state === 'minimized';
  isMaximized = () => this.#state === 'maximized';
  isFullScreen = () => this.#state === 'fullscreen';
  isFocusable = () => this.options.focusable ?? true;
  isAlwaysOnTop = () => this.traits.alwaysOnTop;
  getBounds = () => ({ ...this.#bounds });
  getTitle = () => this.#title;

  setTitle(title: string): void {
    this.#title = title;
  }

  getPosition = () => [this.#bounds.x, this.#bounds.y];
  getSize = () => [this.#bounds.width, this.#bounds.height];
  setPosition = (x: number, y: number) => this.setBounds({ x, y });
  setSize = (width: number, height: number) => this.setBounds({ width, height });

  setBounds(bounds: Partial<Rectangle>): void {
    const before = this.#bounds;
    this.#bounds = { ...before, ...bounds };
    if (before.x !== this.#bounds.x || before.y !== this.#bounds.y) this.emit('move', preventable());
    if (before.width !== this.#bounds.width || before.height !== this.#bounds.height) {
      this.emit('resize', preventable());
    }
  }

  setAlwaysOnTop(flag: boolean, level = 'floating'): void {
    Object.assign(this.traits, { alwaysOnTop: flag, level: flag ? level : 'normal' });
  }

  setIgnoreMouseEvents(ignore: boolean): void {
    this.traits.ignoresMouse = ignore;
  }

  moveTop(): void {}

  show(): void {
    if (!this.#visible) {
      this.#visible = true;
      this.emit('show', preventable());
    }
    this.focus();
  }

  hide(): void {
    if (!this.#visible) return;
    this.#visible = false;
    this.emit('hide', preventable());
    this.blur();
  }

  focus(): void {
    if (this.#destroyed || this.isFocused() || !this.isFocusable()) return;
    BrowserWindow.#focused?.blur();
    BrowserWindow.#focused = this;
    this.emit('focus', preventable());
  }

  blur(): void {
    if (!this.isFocused()) return;
    BrowserWindow.#focused = null;
    this.emit('blur', preventable());
  }

  minimize(): void {
    if (this.isMinimized()) return;
    this.#state = 'minimized';
    this.blur();
    this.emit('minimize', preventable());
  }

  maximize(): void {
    if (this.isMaximized()) return;
    this.#state = 'maximized';
    this.emit('maximize', preventable());
  }

  unmaximize(): void {
    if (!this.isMaximized()) return;
    this.#state = 'normal';
    this.emit('unmaximize', preventable());
  }

  restore(): void {
    this.unmaximize();
    if (!this.isMinimized()) return;
    this.#state = 'normal';
    this.emit('restore', preventable());
    this.focus();
  }

  /** The page may keep the window open, and so may a listener of `close`. */
  close(): void {
    const event = preventable();
    this.emit('close', event);
    if (!event.defaultPrevented) setImmediate(() => this.destroy());
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.blur();
    this.#destroyed = true;
    this.emit('closed', preventable());
    forgetWindow(this.id, app);
  }
}
