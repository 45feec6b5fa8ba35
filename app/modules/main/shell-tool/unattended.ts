// Programs behave differently where no person sits at a console. What they print there is for the model to read.

export const UNATTENDED = {
  // By default both write in an encoding of their own into a pipe.
  PYTHONIOENCODING: 'utf-8',
  WSL_UTF8: '1',
  NO_COLOR: '1',
  // PowerShell 7 would tell its makers of each start.
  POWERSHELL_TELEMETRY_OPTOUT: '1',
  // Nobody can answer.
  GIT_TERMINAL_PROMPT: '0',
  // git's own: names beyond ASCII as they are, and the message or the list of steps that it would open an editor for.
  GIT_CONFIG_COUNT: '2',
  GIT_CONFIG_KEY_0: 'core.quotePath',
  GIT_CONFIG_VALUE_0: 'false',
  GIT_CONFIG_KEY_1: 'core.editor',
  GIT_CONFIG_VALUE_1: ':',
};

const ESCAPE = String.fromCharCode(0x1b);
const BELL = String.fromCharCode(7);
/** Colours, moves of the cursor, titles and links: some programs print them into pipes, too. */
const CONTROLS = RegExp(
  `${ESCAPE}(?:\\[[\\d;?]*[A-Za-z]|\\][^${BELL}${ESCAPE}]*(?:${BELL}|${ESCAPE}\\\\))`,
  'g',
);

/** As a console shows it in the end: of a line that overwrites itself the last version. */
export function asShown(printed: string): string {
  const text = printed.includes(ESCAPE) ? printed.replace(CONTROLS, '') : printed;
  return text.includes('\r') ? text.split('\n').map(lastVersion).join('\n') : text;
}

function lastVersion(line: string): string {
  let end = line.length;
  while (line[end - 1] === '\r') end -= 1;
  return end === 0 ? line : line.slice(line.lastIndexOf('\r', end - 1) + 1);
}
