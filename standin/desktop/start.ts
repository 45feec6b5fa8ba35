// Starts a program on the simulated desktop: its window opens in front, titled with what it was started with.
import { win32 } from 'node:path';
import { changeDesktop, type DesktopWindow } from './state';
import { bringUp, takeHandle } from './windows';

const [first = '', ...rest] = process.argv.slice(2);
// An empty text is the title that a quoted program needs before it.
const [program = '', ...args] = first ? [first, ...rest] : rest;

changeDesktop(desktop => {
  const hwnd = takeHandle(desktop);
  const window: DesktopWindow = {
    hwnd,
    title: [program, ...args].join(' '),
    className: 'Window',
    pid: hwnd,
    process: win32.basename(program, '.exe'),
    rect: { x: 300, y: 200, width: 800, height: 600 },
  };
  bringUp(desktop, window);
});
