// `rpa_uia_watch.ps1` for the simulated desktop.
import { listControls } from '../controls';
import { answerLines, say } from './lines';

// Says that it is ready before it reads any input, then answers `PING` with `PONG` and every other
// line with a fresh list of controls.
say('WATCH_READY');
answerLines(line => {
  const [command, title = '', type = '', count, full, hwnd] = line.split('|');
  if (command === 'PING') return 'PONG';
  return `LISTOK|${JSON.stringify(listControls(title, type, Number(count), full === '1', hwnd))}`;
});
