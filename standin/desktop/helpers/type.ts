// `type.exe` for the simulated desktop.
import { text } from 'node:stream/consumers';
import { pasteInto, typeAndTell } from '../input';
import { say } from './lines';

/**
 * Waits for the whole input, then pastes or types it. Only typing prints a result, the text that
 * `typeAndTell` returns.
 */
const [way, window = ''] = process.argv.slice(2);
text(process.stdin).then(input => {
  if (way === '--paste') pasteInto(window, input);
  else say(typeAndTell(window, input));
});
