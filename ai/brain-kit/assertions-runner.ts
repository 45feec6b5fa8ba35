// Reads assertions: the rules of a brain file that a machine can judge. The commit gate reads the same sentences, in
// `precommit-check.py`.

export type Assertion =
  /** A commit that changes (or adds) one file must change the other as well. */
  | { form: 'sync'; when: 'changed' | 'added'; files: string; with: string }
  /** The text of every changed file that is meant has to contain the words, or must not. */
  | { form: 'contain' | 'exclude'; files: string; text: string };

/** Paths and words stand in backticks. A remark in parentheses may follow, such as the date of an entry. */
const SENTENCES = {
  sync: sentence(String.raw`(改了|新增)\s*{}\s*(?:→|->|=>)\s*必须同步\s*{}`),
  contain: sentence(String.raw`{}\s*必须含\s*{}`),
  exclude: sentence(String.raw`{}\s*禁止出现\s*{}`),
};

function sentence(words: string): RegExp {
  const quoted = words.replaceAll('{}', '`([^`]*[^`\\s][^`]*)`');
  return new RegExp(String.raw`^\s*[-*+]\s*${quoted}\s*[。.]?\s*(?:[（(].*)?$`);
}

/** What a list line asserts; nothing when the gate can't judge it. */
export function parseLine(line: string): Assertion | undefined {
  const sync = SENTENCES.sync.exec(line);
  if (sync) {
    const [, verb, files, other] = sync;
    return {
      form: 'sync',
      when: verb === '新增' ? 'added' : 'changed',
      files: files!.trim(),
      with: other!.trim(),
    };
  }
  for (const form of ['contain', 'exclude'] as const) {
    const [, files, text] = SENTENCES[form].exec(line) ?? [];
    if (files && text) return { form, files: files.trim(), text };
  }
  return undefined;
}
