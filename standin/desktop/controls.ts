// What the helper programs tell of the simulated desktop's windows and controls.
import {
  changeDesktop,
  controlsOf,
  type Desktop,
  type DesktopWindow,
  holds,
  isOnScreen,
  type PlacedControl,
  placeOf,
  type Rect,
  readDesktop,
  windowAt,
} from './state';
import { findByHandle, offerForeground } from './windows';

const typeName = (type: string) => `ControlType.${type}`;
const centerOf = ({ x, y, width, height }: Rect): [number, number] => [
  Math.trunc(x + width / 2),
  Math.trunc(y + height / 2),
];
const sizes = ({ x, y, width: w, height: h }: Rect) => ({ x, y, w, h });

/** Windows of this title, else those whose title begins so, whatever the count behind it. */
function titled({ windows }: Desktop, title: string): DesktopWindow[] {
  const seen = windows.filter(window => !window.isHidden);
  const exact = seen.filter(window => window.title === title);
  const beginning = title.replace(/\s*\(\d+\)$/, '');
  if (exact.length > 0 || !beginning) return exact;
  return seen.filter(window => window.title.startsWith(beginning));
}

const sidesOf = ({ x, y, width, height }: Rect) => [x, y, x + width, y + height];

/** The sides of the window that was offered the foreground. */
export function findWindow(by: { title: string } | { hwnd: number }): number[] | undefined {
  return changeDesktop(desktop => {
    const window = 'hwnd' in by ? findByHandle(desktop, by.hwnd) : titled(desktop, by.title)[0];
    if (window) {
      offerForeground(desktop, window);
      return sidesOf(placeOf(window));
    }
    const controls = desktop.windows.flatMap(controlsOf).map(({ control }) => control);
    const control = 'hwnd' in by && controls.find(({ hwnd }) => hwnd === by.hwnd);
    return control ? sidesOf(control.rect) : undefined;
  });
}

export interface Wanted {
  title: string;
  type: string;
  name: string;
  automationId: string;
  path: number[];
  skippedProcesses?: number[];
}

export function findControl({ title, type, name, automationId, path, skippedProcesses = [] }: Wanted) {
  const found = titled(readDesktop(), title)
    .filter(({ pid }) => !skippedProcesses.includes(pid))
    .flatMap(window => controlsOf(window).map(placed => ({ ...placed, window })))
    .filter(({ control }) =>
      automationId
        ? control.automationId === automationId
        : control.name === name && (!type || typeName(control.controlType) === type),
    );
  const { control, window } = found.find(other => `${other.path}` === `${path}`) ?? found[0] ?? {};
  if (!control) return undefined;
  const center = centerOf(control.rect);
  const isOutOfView = !holds(window!.rect, ...center);
  return { center, isOutOfView, text: control.value ?? control.name ?? '' };
}

export function elementAt(x: number, y: number) {
  const window = windowAt(readDesktop(), x, y);
  if (!window) return undefined;
  const top = { controlType: 'Window', name: window.title, className: window.className, rect: window.rect };
  const { control, path }: PlacedControl = controlsOf(window).findLast(other =>
    holds(other.control.rect, x, y),
  ) ?? { control: top, path: [] };
  return {
    name: control.name ?? '',
    controlType: typeName(control.controlType),
    processId: window.pid,
    hwnd: path.length > 0 ? 0 : window.hwnd,
    automationId: control.automationId ?? '',
    className: control.className ?? '',
    path,
    rect: sizes(control.rect),
    windowHwnd: window.hwnd,
    windowRect: sizes(window.rect),
    windowTitle: window.title,
  };
}

/** The controls of one window or of all whose title contains the text, and why there are none. */
export function listControls(title: string, type: string, count: number, isFull: boolean, hwnd?: string) {
  const isMeant = (window: DesktopWindow) =>
    hwnd ? String(window.hwnd) === hwnd : window.title.toLowerCase().includes(title.toLowerCase());
  const windows = readDesktop().windows.filter(window => isOnScreen(window) && isMeant(window));
  const controls = windows
    .flatMap(window => controlsOf(window).map(({ control }) => ({ control, window })))
    .filter(({ control }) => !type || control.controlType.toLowerCase() === type.toLowerCase())
    .slice(0, count)
    .map(({ control, window }) => {
      const [cx, cy] = centerOf(control.rect);
      const { name = '', className = '', automationId = '', value = '' } = control;
      const short = {
        name,
        controlType: typeName(control.controlType),
        className,
        windowTitle: window.title,
        cx,
        cy,
      };
      return isFull ? { ...short, automationId, value, pid: window.pid, ...sizes(control.rect) } : short;
    });
  const missing =
    windows.length > 0
      ? '没有符合条件的控件。'
      : `没有${hwnd ? `句柄为 ${hwnd} ` : `标题含「${title}」`}的可用窗口。`;
  return { controls, diag: controls.length > 0 ? '' : missing };
}
