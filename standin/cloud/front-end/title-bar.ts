// The window's own title bar: the window has no frame.
import { askToClose } from './conversations';
import { desktop, floatingTask } from './desktop';
import { create, iconButton } from './dom';

const mainWindowButtons = () => [
  iconButton('minimise', '最小化', () => desktop.minimizeWindow()),
  iconButton('maximise', '最大化或还原', () => desktop.maximizeWindow()),
  iconButton('close', '关闭', () => desktop.closeWindow()),
];

const floatingWindowButtons = (taskId: string) => [
  iconButton('dock', '放回主窗口', () => desktop.floatingDock(taskId)),
  iconButton('minimise', '最小化', () => desktop.floatingMinimize()),
  iconButton('maximise', '最大化或还原', () => desktop.floatingMaximize()),
  iconButton('close', '关闭对话', () => askToClose(taskId)),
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
