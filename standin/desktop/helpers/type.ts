// `type.exe` for the simulated desktop.
import { text } from 'node:stream/consumers';
import { type } from '../input';

text(process.stdin).then(input => type(input, process.argv[2] === '--paste' ? 'paste' : 'keys'));
