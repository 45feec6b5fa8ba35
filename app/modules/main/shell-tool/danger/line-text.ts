// Judges the mere text of a line that can't be read as its shell will: brackets or quotes stay open, inner commands are
// made at run time, or it is longer than any line that Windows starts.
import { win32 } from 'node:path';
import { _DANGER_CMD_RES, _SENSITIVE_PATH_RE, type DangerRule } from './danger-rules';
import { type Grading, RISK_HIGH } from './delete-risk';
import { LONGEST_LINE } from './syntax-tree';

/** What the danger rules ask of a line, however it was read. */
export interface Reading {
  /** The first rule that it breaks in every mode. */
  rule?: DangerRule;
  writes: boolean;
  namesSystemFolder: boolean;
  grade(workspaceDir: string): Grading;
}

/** A command that the line hands to another shell: as Base64 after -EncodedCommand, else in quotes after -c or /c. */
const INNER_COMMAND =
  /\b(?:powershell|pwsh|cmd|bash|sh)(?:\.exe)?\s[^;&|]{0,400}?[-/](?:e(?:c|n[a-z]*)?\s+["']?(?<encoded>[a-z0-9+/]{8,}={0,2})|[ck][a-z]*\s+(?<quote>["'])(?<quoted>.*?)\k<quote>)/gis;

/** The line without escape characters, without empty quotes and without quotes around the program that it calls. */
const unmask = (line: string) =>
  line
    .replace(/[`^]\r?\n/g, ' ')
    .replace(/[`^]/g, '')
    .replace(/(["'])\1/g, '')
    .replace(/((?:^|[;&|({\n])[^\S\n]*)(["'])([^"'\n]+)\2/g, '$1$3');

/** Folds `.` and `..` in the Windows paths of a line; in quotes a path may hold blanks. */
const foldPaths = (line: string) =>
  line.replace(/(?<=["'])[a-z]:\\[^"']*|\b[a-z]:\\[^\s"';|&<>]*/gi, path => win32.normalize(path));

/** The line as it is written, then whatever else it says. Most lines say nothing else. */
function readingsOf(command: string): string[] {
  const line = unmask(command);
  const inner = [...line.matchAll(INNER_COMMAND)].map(({ groups }) =>
    groups?.['encoded'] ? Buffer.from(groups['encoded'], 'base64').toString('utf16le') : groups!['quoted']!,
  );
  return [...new Set([command, line, foldPaths(line), ...inner.flatMap(readingsOf)])];
}

/** Short names of PowerShell commands are everyday words too: they count only where a command begins. */
const begins = (aliases: string) => String.raw`(?:^|[;&|({\n])[^\S\n]*(?:${aliases})\s`;

const _WRITE_OP_RE = new RegExp(
  String.raw`\b(?:copy|move|del|erase|rmdir|rd|ren|rename|mkdir|md|attrib|icacls|takeown|set-content|add-content|out-file|new-item|remove-item|rm|mv|cp|chmod|chown|tee)\b|>(?!&\d)|-RedirectStandard(?:Output|Error)|${begins('ri|ni|ac|cpi|mi|rni')}`,
  'i',
);

const DELETE_RE = new RegExp(String.raw`\b(?:remove-item|rm|del|erase|rmdir|rd)\b|${begins('ri')}`, 'i');

/** Whatever such a line does, the user is asked about it. */
const grading = (isDelete: boolean): Grading => ({
  risk: RISK_HIGH,
  kind: isDelete ? 'delete' : 'write',
  reason: '看不出这条命令会改动哪些文件，按工作区外处理',
  detail: { count: 0 },
});

export function readText(line: string): Reading {
  const readings = readingsOf(line.slice(0, LONGEST_LINE));
  const says = (test: RegExp) => readings.some(reading => test.test(reading));
  return {
    rule: _DANGER_CMD_RES.find(({ text }) => says(text)),
    writes: says(_WRITE_OP_RE),
    namesSystemFolder: says(_SENSITIVE_PATH_RE),
    grade: () => grading(says(DELETE_RE)),
  };
}
