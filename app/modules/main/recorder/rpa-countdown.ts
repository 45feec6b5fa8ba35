// The bar that counts down to the moment in which the screen is frozen. It never gets the focus or the mouse, so that
// whatever a person has opened meanwhile stays open.
import { type BrowserWindow, screen } from 'electron';
import { messageOf } from '../../../common/error-text';
import { closeWindow, openPage, raise, SHEER } from './pages';

const WIDTH = 430;
const HEIGHT = 68;
const FROM_TOP = 40;

let bar: BrowserWindow | null = null;

export function open(seconds: number): void {
  close();
  try {
    const { x, y, width } = screen.getPrimaryDisplay().bounds;
    const place = { x: Math.round(x + (width - WIDTH) / 2), y: Math.round(y + FROM_TOP) };
    const options = { ...SHEER, ...place, width: WIDTH, height: HEIGHT, focusable: false };
    const window = openPage('countdown', options, { sec: String(seconds) });
    bar = window;
    window.setIgnoreMouseEvents(true);
    window.once('ready-to-show', () => {
      window.showInactive();
      raise(window);
    });
  } catch (error) {
    console.warn(`[COUNTDOWN] 倒计时条创建失败: ${messageOf(error)}`);
  }
}

export function close(): void {
  closeWindow(bar);
  bar = null;
}
