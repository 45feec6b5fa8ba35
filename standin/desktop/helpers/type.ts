// `type.exe` for the simulated desktop.
import { text } from 'node:stream/consumers';
import { type, typeAndTell } from '../input';
import { say } from './lines';

const [way, window = ''] = process.argv.slice(2);
text(process.stdin).then(input => {
  if (way === '--paste') type(input, 'paste');
  else say(typeAndTell(window, input));
});
