// The page of a window.
import { EventEmitter } from 'node:events';

export class WebContents extends EventEmitter {
  static #lastId = 0;
  readonly id = ++WebContents.#lastId;
  #url = '';

  getURL = () => this.#url;

  async loadURL(url: string): Promise<void> {
    this.#url = url;
  }

  send(_channel: string, ..._args: unknown[]): void {}

  setWindowOpenHandler(_handler: unknown): void {}
}
