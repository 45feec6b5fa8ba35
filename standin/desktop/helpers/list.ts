// `rpa_uia_list.ps1` for the simulated desktop.
import { listControls } from '../controls';
import { say } from './lines';

/**
 * Prints what `listControls` answers for its arguments as one line of JSON, after a `__DIAG__`
 * line if there is a diagnosis. The fourth argument is ignored.
 */
const [title = '', type = '', count = '', , full, hwnd] = process.argv.slice(2);
const { controls, diag } = listControls(title, type, Number(count), full === '1', hwnd);
if (diag) say(`__DIAG__: ${diag}`);
say(JSON.stringify(controls));
