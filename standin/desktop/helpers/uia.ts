// `uia.exe` for the simulated desktop.
import { elementAt } from '../controls';
import { readDesktop } from '../state';
import { answerLines } from './lines';

answerLines(line => {
  const { cursor } = readDesktop();
  if (line === 'CUR') return `CUR|${cursor.x}|${cursor.y}`;
  const [x = 0, y = 0] = line.split(' ').slice(1).map(Number);
  const element = elementAt(x, y);
  return `ELEM|${element ? JSON.stringify(element) : ''}`;
});
