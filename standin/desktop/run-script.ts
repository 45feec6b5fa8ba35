// Runs what stands in for one of the program's `rpa_` scripts: `run-script <path> [arguments]`, or with a command that
// calls one, `& '<path>' '<argument>' ...`.
import { win32 } from 'node:path';

const STANDINS: Record<string, string> = {
  'rpa_uia.ps1': 'uia',
  'rpa_hook.ps1': 'hook',
  'rpa_replay_host.ps1': 'replay',
  'rpa_capture_region.ps1': 'capture',
  'rpa_click.ps1': 'click',
  'rpa_uia_watch.ps1': 'watch',
  'rpa_uia_list.ps1': 'list',
};

/** Between single quotes, any of which stands for itself when it is doubled. */
const LITERAL = /'((?:[^'‘’‚‛]|([‘’‚‛'])\2)*)'/g;

const given = process.argv.slice(2);
const words = given[0]?.startsWith('& ')
  ? [...given[0].matchAll(LITERAL)].map(([, text = '']) => text.replace(/(['‘’‚‛])\1/g, '$1'))
  : given;
process.argv.splice(2, given.length, ...words.slice(1));
require(`./helpers/${STANDINS[win32.basename(words[0] ?? '')]}`);
