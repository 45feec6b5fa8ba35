// Commands that change files: which of their arguments name what is changed.
import { byProgram } from './program';
import type { Call, Text } from './scope';
import type { Shell } from './shell-syntax';

/** Parameters of PowerShell whose values are no places that change. */
const VALUES = [
  ...['-credential', '-delimiter', '-depth', '-encoding', '-erroraction', '-errorvariable', '-exclude'],
  ...['-filter', '-include', '-inputobject', '-itemtype', '-name', '-newname', '-outvariable', '-stream'],
  ...['-target', '-type', '-value', '-variable', '-verb', '-warningaction', '-width', '-windowstyle'],
  ...['-workingdirectory', '-redirectstandardinput', '-redirectstandardoutput', '-redirectstandarderror'],
];
const SHORT_VALUES = /^-(?:ea|ev|ov|wa)$/;

/** Parameters may be shortened; a single letter is more often a switch. */
const takesValue = (parameter: string, shell: Shell) =>
  shell === 'powershell' &&
  (SHORT_VALUES.test(parameter) || (parameter.length > 2 && VALUES.some(name => name.startsWith(parameter))));

/** Windows programs know switches with a slash wherever they are called, programs from elsewhere nowhere. */
const WINDOWS_PROGRAMS = /^(?:attrib|icacls|takeown)$/;
const OTHER_PROGRAMS = /^(?:chmod|chown|cp|find|ls|mv|rm|tee)$/;

function isSwitch({ text, isQuoted }: Text, name: string, shell: Shell): boolean {
  if (text.startsWith('-')) return !(isQuoted && shell === 'powershell');
  if (name === 'attrib' && text.startsWith('+')) return true;
  if (!text.startsWith('/') || shell === 'sh') return false;
  return shell === 'cmd' ? !OTHER_PROGRAMS.test(name) : WINDOWS_PROGRAMS.test(name);
}

/** The arguments without switches and their values. */
export function operandsOf({ name, args }: Call, shell: Shell): Text[] {
  const operands: Text[] = [];
  let parameter = '';
  for (const arg of args) {
    if (isSwitch(arg, name, shell)) {
      const [, before, value] = (shell === 'powershell' && /^(-\w+):(.+)$/s.exec(arg.text)) || [];
      parameter = (before ?? arg.text).toLowerCase();
      if (value === undefined) continue;
      if (!takesValue(parameter, shell)) operands.push({ ...arg, text: value });
    } else if (!takesValue(parameter, shell)) operands.push(arg);
    parameter = '';
  }
  return operands;
}

const DESTINATION = /^(?:-de\w*|-t|--target-directory)$/i;

/** Copies change only the place that they go to. */
function destinationOf(operands: Text[], args: Text[]): Text[] {
  const at = args.findIndex(({ text }) => DESTINATION.test(text));
  return at < 0 ? operands.slice(-1) : args.slice(at + 1, at + 2);
}

/** Which of the operands change. */
const WRITING = byProgram<(operands: Text[], args: Text[]) => Text[]>({
  'move mv mi move-item mkdir md new-item ni attrib takeown tee tee-object': operands => operands,
  'ren rename rni rename-item icacls set-content add-content ac out-file': operands => operands.slice(0, 1),
  'copy cp cpi copy-item': destinationOf,
  // Behind a mode or an owner.
  'chmod chown': operands => operands.slice(1),
});

export const _isDeleteOp = (program: string) => /^(?:remove-item|ri|rm|del|erase|rmdir|rd)$/.test(program);

/** Commands that move or delete also do it to what a pipe brings them. */
const TAKES_PIPED = /^(?:move|mv|mi|move-item|ren|rename|rni|rename-item)$/;

const REDIRECTS = /^-redirectstandard[oe]/i;

/** The arguments that name what a command deletes or changes otherwise; nothing when it writes no files. */
export function _extractTargets(call: Call, shell: Shell): { deletes?: Text[]; writes?: Text[] } | undefined {
  const { name, args, piped = [] } = call;
  const redirected = args.filter((_, at) => at > 0 && REDIRECTS.test(args[at - 1].text));
  if (redirected.length > 0) return { writes: redirected };

  const isDeleting = _isDeleteOp(name);
  const changedOf = WRITING.get(name);
  if (!isDeleting && !changedOf) return undefined;
  const operands = operandsOf(call, shell);
  if (isDeleting) return { deletes: operands.length > 0 ? operands : piped };
  const moved = TAKES_PIPED.test(name) ? piped : [];
  return { writes: [...changedOf!(operands, args), ...moved] };
}
