// The window's own title bar: the window has no frame.
import { desktop } from './desktop';
import { create, iconButton } from './dom';

/** The task of a floating window; the main window has none. */
const task = new URLSearchParams(location.search);
export const floatingTask = task.has('floating') ? (task.get('taskId') ?? '') : undefined;
export const floatingTaskName = task.get('taskName') || '任务';

const mainWindowButtons = () => [
  iconButton('minimise', '最小化', () => desktop.minimizeWindow()),
  iconButton('maximise', '最大化或还原', () => desktop.maximizeWindow()),
  iconButton('close', '关闭', () => desktop.closeWindow()),
];

const floatingWindowButtons = (taskId: string) => [
  iconButton('dock', '放回主窗口', () => desktop.floatingDock(taskId)),
  iconButton('minimise', '最小化', () => desktop.floatingMinimize()),
  iconButton('maximise', '最大化或还原', () => desktop.floatingMaximize()),
  iconButton('close', '关闭', () => desktop.closeFloatingWindow(taskId)),
];

export function createTitleBar(title: HTMLElement): HTMLElement {
  const buttons = floatingTask === undefined ? mainWindowButtons() : floatingWindowButtons(floatingTask);
  return create(
    'header',
    { className: 'app-header' },
    title,
    create('nav', { className: 'window-buttons' }, ...buttons),
  );
}
