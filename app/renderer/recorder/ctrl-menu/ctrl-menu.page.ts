// The menu at the pointer, in which each step of a recording is chosen. The application below keeps the keyboard: the
// main process passes the menu's keys on.
import type { RecorderChannels } from '../../../channels/recorder-pages';
import { anchorLevel, appearLevel, type Level, pickLevel, waitLevel } from './items';
import { pressInList, showLevel } from './list';
import type { KeyListener } from './menu';
import { showNotifySettings } from './notify-settings';
import { showScrollSettings } from './scroll-settings';

declare const recorder: RecorderChannels<'ctrl-menu'>;

function showList(level: Level): KeyListener {
  window.addEventListener('contextmenu', event => event.preventDefault());
  showLevel(level);
  return pressInList;
}

const MODES: Record<string, () => KeyListener> = {
  anchoract: () => showList(anchorLevel),
  waitact: () => showList(waitLevel),
  waitappear: () => showList(appearLevel),
  scrollcfg: () => showScrollSettings(false),
  scrollcfgw: () => showScrollSettings(true),
  notifycfg: showNotifySettings,
};

// Shift alone steps back in the recorder; with a click it must do nothing here.
window.addEventListener(
  'click',
  event => {
    if (!event.shiftKey) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  },
  true,
);

const query = new URLSearchParams(location.search);
document.body.classList.toggle('bottom', query.get('anchor') === 'bottom');
const open = MODES[query.get('mode') ?? ''] ?? (() => showList(pickLevel));
recorder.on('rpa-ctrl-menu-key', open());
