// Programs behave differently where no person sits at a console. What they print there is for the model to read.

export const UNATTENDED = {
  // By default both write in an encoding of their own into a pipe.
  PYTHONIOENCODING: 'utf-8',
  WSL_UTF8: '1',
  NO_COLOR: '1',
  // Nobody can answer.
  GIT_TERMINAL_PROMPT: '0',
};

/** Of a line that overwrites itself the last version, as a console shows it in the end. */
export const withoutOverwritten = (text: string) =>
  text.includes('\r') ? text.split('\n').map(lastVersion).join('\n') : text;

function lastVersion(line: string): string {
  let end = line.length;
  while (line[end - 1] === '\r') end -= 1;
  return end === 0 ? line : line.slice(line.lastIndexOf('\r', end - 1) + 1);
}
