// The buttons of the main window, which has no frame.
import { desktop } from './desktop';
import { create, iconButton } from './dom';

export const createWindowButtons = () =>
  create(
    'nav',
    { className: 'window-buttons' },
    iconButton('minimise', '最小化', () => desktop.minimizeWindow()),
    iconButton('maximise', '最大化或还原', () => desktop.maximizeWindow()),
    iconButton('close', '关闭', () => desktop.closeWindow()),
  );
