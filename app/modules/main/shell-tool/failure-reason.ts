// Finds the line of a failed command's output that names the real error.

/** What programs print around an error. */
const NOISE: readonly RegExp[] = [
  // cmd, whose sentence on a program that isn't there takes two lines
  /^(?:或批处理文件。|operable program or batch file\.)$/,
  // Python
  /^\s*(?:File ".*", line \d|\^+$|During handling of the above exception|Traceback)/,
  // pytest and vitest sum up a test run last.
  /^(?:=+ .+ =+| +(?:Start at|Duration) {2}.+)$/,
  // pip, which also asks to be renewed and puts what a package's own build said into a frame
  /^\s*(?:\[notice\] |WARNING: You are using pip |You should consider upgrading via |note: This |[×│╰]|\[end of output\])/,
  /^\s*(?:error: subprocess-exited-with-error|ERROR: Failed to build )/,
  // The compilers of .NET
  /^(?:Time Elapsed |已用时间 | +\d+ (?:Warning|Error|个警告|个错误)(?:\(s\))?$)/,
  // Docker
  /^(?:See|Run) 'docker /,
  // gcc
  /^compilation terminated\.$/,
  // Node.js, .NET and Java
  /^\s+(?:at \S|\.{3} \d+ more$)/,
  /^(?:Require stack:$|Emitted 'error' event |\(Use `node --trace)/,
  // git
  /^(?:hint: |error: failed to push some refs |Use '--' to separate paths from revisions|'git <command> )/,
  // What git did before it failed, while the reason stands in its other output
  /^(?:Switched to |Already on '|Previous HEAD position was |HEAD is now at |From \S+$)/,
  /^ [ *+-] (?:\[new \w+\]|branch|tag|\w+\.{2,3}\w+) +\S+ +-> \S/,
  // The commit gate, which has let the commit pass
  /^\[闸门\] 通过/,
  // Also behind a failure that is none of npm's.
  /^npm (?:notice|warn)\b/i,
  // Node.js counts the failures of a test run first.
  /^(?:#|ℹ) (?:cancelled|skipped|todo|duration_ms) /,
  // PowerShell 7
  /^Check the spelling of the name/,
];

/** A program may print all that it knows in one line. */
const LAST_LINE_CAP = 1000;

/** From the end: a long output has millions of lines. */
function* linesFromEnd(text: string): Generator<string> {
  for (let end = text.length; end > 0; ) {
    const start = text.lastIndexOf('\n', end - 1) + 1;
    yield text.slice(start, Math.min(end, start + LAST_LINE_CAP)).trimEnd();
    end = start - 1;
  }
}

/** Between the stack of an error and its own version Node.js prints the error's fields. */
const NODE_VERSION = /^Node\.js v\d/;
const FIELD = /^(?:\s|\}|- )/;

/** npm names the reason first and then gives advice. Of a script that failed it knows only where. */
const NPM = /^npm (?:ERR!|error)/;
const NPM_DETAIL =
  /^npm \S+(?:$| (?:code|syscall|path|errno|workspace|location|command|Lifecycle script|Error: command failed|A complete log of this run)(?: |$))/;

export function _lastMeaningfulLine(text: string): string {
  const reason = reasonOfWindowsPowerShell(text) || reasonOfGit(text);
  if (reason) return reason;
  let isOfNode = false;
  let ofNpm = '';
  for (const line of linesFromEnd(text)) {
    if (NPM.test(line)) {
      if (!NPM_DETAIL.test(line)) ofNpm = line;
    } else if (ofNpm) {
      break;
    } else if (NODE_VERSION.test(line)) {
      isOfNode = true;
    } else if (line && !NOISE.some(noise => noise.test(line)) && !(isOfNode && FIELD.test(line))) {
      // PowerShell 7 draws a margin.
      return line.trim().replace(/^\| /, '');
    }
  }
  return ofNpm;
}

/** git gives advice behind these. */
const GIT_REASON =
  /^(?:fatal: |error: (?:Your local changes|The following untracked) |There is no tracking )/;
/** What kept it from there stands before. */
const NO_REMOTE = 'fatal: Could not read from remote repository.';
const ADVICE_LINES = 16;
/** No advice, but a later failure. */
const LATER_FAILURE = /error|(?<!it still )fail|exception|denied|cannot|错误|失败|无法/i;

function reasonOfGit(text: string): string {
  let isOfRemote = false;
  let left = ADVICE_LINES;
  for (const line of linesFromEnd(text)) {
    if (line === NO_REMOTE) isOfRemote = true;
    else if (GIT_REASON.test(line) || (isOfRemote && line)) return line;
    else if (LATER_FAILURE.test(line) || --left === 0) break;
  }
  return isOfRemote ? NO_REMOTE : '';
}

/** The last line of an error, which may be broken in two. */
const ERROR_ID = /\n +\+ FullyQualifiedErrorId : .*(?:\n {3}\S.*)?\s*$/;
/** Longer than any such error. */
const ERROR_LENGTH = 8000;
const ERROR_LINES = 5;

/**
 * Windows PowerShell prints the reason, its place, the command and two lines of codes, with long lines broken; of an
 * error of grammar it prints the reason behind the command.
 */
function reasonOfWindowsPowerShell(text: string): string {
  const end = text.slice(-ERROR_LENGTH).replaceAll('\r', '');
  const id = end.lastIndexOf('\n', end.lastIndexOf('+ FullyQualifiedErrorId'));
  if (id < 0 || !ERROR_ID.test(end.slice(id))) return '';
  const lines = end.slice(0, id).split('\n');
  while (/^\s/.test(lines.at(-1) ?? '')) lines.pop();
  if (/^\+ *~/.test(lines.at(-1) ?? '')) {
    lines.pop();
    while (lines.length > 0 && !lines.pop()!.startsWith('+ '));
    lines.pop();
  }
  const reason: string[] = [];
  while (reason.length < ERROR_LINES && /^[^\s+]/.test(lines.at(-1) ?? '')) {
    const line = lines.pop()!;
    reason.unshift(line.trimEnd());
    if (/^\S+ : /.test(line)) break;
  }
  // Chinese has no blanks between words.
  return reason
    .reduce((before, line) => before + (/[^ -~]$/.test(before) || /^[^ -~]/.test(line) ? '' : ' ') + line, '')
    .trim();
}
