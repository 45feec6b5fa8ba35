// The title bar of the chat page: its window has no frame.
import { askToClose } from './conversations';
import { desktop, floatingTask } from './desktop';
import { create, iconButton } from './dom';
import { createWindowButtons } from './window-buttons';

const createFloatingButtons = (taskId: string) =>
  create(
    'nav',
    { className: 'window-buttons' },
    iconButton('dock', '放回主窗口', () => desktop.floatingDock(taskId)),
    iconButton('minimise', '最小化', () => desktop.floatingMinimize()),
    iconButton('maximise', '最大化或还原', () => desktop.floatingMaximize()),
    iconButton('close', '关闭对话', () => askToClose(taskId)),
  );

export const createTitleBar = (title: HTMLElement) =>
  create(
    'header',
    { className: 'app-header' },
    title,
    floatingTask === undefined ? createWindowButtons() : createFloatingButtons(floatingTask),
  );
