// Programs behave differently where no person sits at a console. What they print there is for the model to read.

export const UNATTENDED = {
  // By default both write in an encoding of their own into a pipe.
  PYTHONIOENCODING: 'utf-8',
  WSL_UTF8: '1',
  NO_COLOR: '1',
  // Nobody can answer.
  GIT_TERMINAL_PROMPT: '0',
  // git's own: names beyond ASCII as they are, and the message or the list of steps that it would open an editor for.
  GIT_CONFIG_COUNT: '2',
  GIT_CONFIG_KEY_0: 'core.quotePath',
  GIT_CONFIG_VALUE_0: 'false',
  GIT_CONFIG_KEY_1: 'core.editor',
  GIT_CONFIG_VALUE_1: ':',
};

/** Of a line that overwrites itself the last version, as a console shows it in the end. */
export const withoutOverwritten = (text: string) =>
  text.includes('\r') ? text.split('\n').map(lastVersion).join('\n') : text;

function lastVersion(line: string): string {
  let end = line.length;
  while (line[end - 1] === '\r') end -= 1;
  return end === 0 ? line : line.slice(line.lastIndexOf('\r', end - 1) + 1);
}
