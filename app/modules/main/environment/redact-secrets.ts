// Takes login tokens and passwords out of texts that may leave the machine.

const MARK = '***';

/** Each keeps what its group holds. Quotes inside JSON texts have backslashes in front of them. */
const SECRETS = [
  /\b((?:Bearer|Authorization\\*["']?: *\\*["']?Basic) +)[\w.~+/=-]+/gi,
  /((?:token|password|passwd|pwd|secret|api[_-]?key)(?:\\*["'])? *[:=] *)(?:(\\*["']).*?\2|[^ \t\r\n"'\\,;&}\]]+)/gi,
  // Command lines are logged: options, and addresses with a login in them.
  /(\s--?[\w-]*(?:token|password|passwd|secret|api-?key) +)(?:(\\*["']).*?\2|[^\s"'\\;&|]+)/gi,
  /(\s(?:-u|--user|--proxy-user)[ =]+)(?:(\\*["'])[^"']*?:.*?\2|[^\s"'\\:]+:[^\s"'\\]+)/g,
  /(\s(?:-b|--cookie)[ =]+)(?:(\\*["'])[^"']*?=.*?\2|[^\s"'\\=]+=[^\s"'\\]+)/g,
  /(\b(?:Set-)?Cookie\\*["']? *[:=] *\\*["']?)[^\r\n"'\\]+/gi,
  // Variables of the environment, and files of them.
  /(\b[A-Z][A-Z\d_]*_?(?:KEY|SECRET|TOKEN|PASS|CREDENTIALS?|AUTH)[A-Z\d_]*(?:\\*["'])? *[:=] *)(?:(\\*["']).*?\2|[^\s"'\\,;&}\]]+)/g,
  /(-----BEGIN [A-Z ]*PRIVATE KEY-----)(?:(?!-----END)[^"'])*/g,
  // Keys that tell by their beginning what they open.
  /()\b(?:sk-|gh[opsur]_|github_pat_|glpat-|xox[abprs]-|AKIA|AIza|hf_)[\w-]{12,}/g,
  /(:\/\/)[^\s/@"'\\]+(?=@)/g,
  /()\beyJ[\w-]+\.[\w-]+\.[\w-]*/g,
];

/** `known` secrets go wherever they stand. */
export function redactSecrets(text: string, known: readonly string[] = []): string {
  const withoutKnown = known.reduce((rest, secret) => rest.replaceAll(secret, MARK), text);
  return SECRETS.reduce((rest, pattern) => rest.replace(pattern, `$1${MARK}`), withoutKnown);
}
