// Takes out of the program's own log what its tools typed, wrote, read or copied: only the length stays.
import { attempt } from '../../../common/attempt';
import { isRecord } from '../../../common/is-record';
import { redactSecrets } from './redact-secrets';

/** Under these names the tools take and answer such texts. */
const CONTENT = /^(?:text|typed|readback|content|old_string|new_string|value)$/;
/** This tool repeats it in its answer. */
const CLUE_LINE = / tool=save_clue /;
const CLUE = /^(?:content|contact|output)$/;
const TOOL_LINE = /^(.*\[TOOL\] .*? (?:params|result)=)([[{].*)$/gm;

const lengthOf = (text: string) => (text ? `（${text.length} 字）` : '');

function withoutContent(value: unknown, names: RegExp): unknown {
  if (Array.isArray(value)) return value.map(item => withoutContent(item, names));
  if (!isRecord(value)) return value;
  const members = Object.entries(value).map(([name, member]) => {
    const isContent = typeof member === 'string' && names.test(name);
    return [name, isContent ? lengthOf(member) : withoutContent(member, names)];
  });
  return Object.fromEntries(members);
}

/** The log comes and goes as bytes, since programs may have written theirs into it in other encodings. */
export function redactLog(log: Buffer, secrets: readonly string[]): Buffer {
  const text = log.toString('latin1').replace(TOOL_LINE, (line, head: string, record: string) => {
    const content = attempt(() => JSON.parse(Buffer.from(record, 'latin1').toString()));
    if (content === undefined) return line;
    const names = CLUE_LINE.test(head) ? CLUE : CONTENT;
    return head + Buffer.from(JSON.stringify(withoutContent(content, names))).toString('latin1');
  });
  return Buffer.from(redactSecrets(text, secrets), 'latin1');
}
