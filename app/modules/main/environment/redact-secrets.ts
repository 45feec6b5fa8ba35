// Takes login tokens and passwords out of texts that may leave the machine.

const MARK = '***';

/**
 * Each keeps what its group holds. Quotes inside JSON texts have backslashes in front of them. Repeats that could begin
 * anywhere in a long text have an end, or the time for it would grow with the square of its length.
 */
const SECRETS = [
  /\b((?:Bearer|Authorization\\*["']?: *\\*["']?Basic) +)[\w.~+/=-]+/gi,
  /((?:token|password|passwd|pwd|secret|api[_-]?key)(?:\\*["'])? *[:=] *)(?:(\\*["']).*?\2|[^ \t\r\n"'\\,;&}\]]+)/gi,
  // Command lines are logged: options, and addresses with a login in them.
  /(\s--?[\w-]*(?:token|password|passwd|secret|api-?key) +)(?:(\\*["']).*?\2|[^\s"'\\;&|]+)/gi,
  /(\s(?:-u|--user|--proxy-user)[ =]+)(?:(\\*["'])[^"']*?:.*?\2|[^\s"'\\:]+:[^\s"'\\]+)/g,
  /(\s(?:-b|--cookie)[ =]+)(?:(\\*["'])[^"']*?=.*?\2|[^\s"'\\=]+=[^\s"'\\]+)/g,
  /(\b(?:Set-)?Cookie\\*["']? *[:=] *\\*["']?)[^\r\n"'\\]+/gi,
  // To other programs than MySQL's, `-p` is a port.
  /(\b(?:mysql|mariadb)[\w-]{0,20}(?:\.exe)?\\*["']?(?:\s[^\r\n|;&]{0,200}?)?\s-p)(?:(\\*["']).*?\2|[^\s"'\\;&|]+)/g,
  // Variables of the environment, and files of them.
  /(\b[A-Z][A-Z\d_]{0,100}(?:KEY|SECRET|TOKEN|PASS|CREDENTIALS?|AUTH)[A-Z\d_]{0,100}(?:\\*["'])? *[:=] *)(?:(\\*["']).*?\2|[^\s"'\\,;&}\]]+)/g,
  /(-----BEGIN [A-Z ]*PRIVATE KEY-----)(?:(?!-----END)[^"'])*/g,
  // Keys that tell by their beginning what they open.
  /()\b(?:sk-|[rs]k_(?:live|test)_|gh[opsur]_|github_pat_|glpat-|xox[abprs]-|AKIA|AIza|hf_)[\w-]{12,}/g,
  /(:\/\/)[^\s/@"'\\]+(?=@)/g,
  /()\beyJ[\w-]+\.[\w-]+\.[\w-]*/g,
];

/** `known` secrets go wherever they stand. */
export function redactSecrets(text: string, known: readonly string[] = []): string {
  const withoutKnown = known.reduce((rest, secret) => rest.replaceAll(secret, MARK), text);
  return SECRETS.reduce((rest, pattern) => rest.replace(pattern, `$1${MARK}`), withoutKnown);
}
