// How PowerShell, cmd and the POSIX shells write the same few things. Each pattern is tried at one place of the line.

export type Shell = 'powershell' | 'cmd' | 'sh';

export interface Quote {
  opens: RegExp;
  ends: RegExp;
  /** What stands for itself in between; a first group takes the place of the whole. */
  text: RegExp;
  /** Variables, inner commands and escapes count in between. */
  expands?: true;
}

export interface Syntax {
  /** Between words: blanks, comments, continued lines. */
  gap: RegExp;
  /** Ends a word without being part of it. */
  ends: RegExp;
  /** Opens a word of its own, even right behind another one. */
  splits?: RegExp;
  plain: RegExp;
  escape: RegExp;
  escapeInQuotes?: RegExp;
  quotes: Quote[];
  /** Its groups hold the variable's name; without one the value can't be known. */
  variable: RegExp;
  /** Opens inner commands. */
  code: RegExp;
  codeInQuotes?: RegExp;
  /** A group stands where one stream is only joined to another. */
  redirection: RegExp;
  /** Between commands. */
  sign: RegExp;
}

/** PowerShell takes typographic quotes for plain ones. */
const SINGLE = String.raw`['\u2018-\u201b]`;
const DOUBLE = String.raw`["\u201c-\u201e]`;

const sticky = (source: string) => new RegExp(source, 'y');

export const SYNTAX: Record<Shell, Syntax> = {
  powershell: {
    gap: /(?:[^\S\n]|,|`\n|#[^\n]*|<#(?:[\s\S]*?#>|[\s\S]*))+/y,
    ends: /[\s,;|&<>)}]|`\n/y,
    splits: /[({]/y,
    plain: /[^\s'"\u2018-\u201e`$@(){};|&<>,]+/y,
    escape: /`([\s\S])/y,
    escapeInQuotes: /`([\s\S])/y,
    quotes: [
      {
        opens: sticky(String.raw`@${SINGLE}(?=[^\S\n]*\n)`),
        ends: sticky(`\n${SINGLE}@`),
        text: /[^\n]+|\n/y,
      },
      {
        opens: sticky(String.raw`@${DOUBLE}(?=[^\S\n]*\n)`),
        ends: sticky(`\n${DOUBLE}@`),
        text: /[^\n$`]+|[\s\S]/y,
        expands: true,
      },
      {
        opens: sticky(SINGLE),
        ends: sticky(`${SINGLE}(?!${SINGLE})`),
        text: sticky(String.raw`[^'\u2018-\u201b]+|(${SINGLE})${SINGLE}`),
      },
      {
        opens: sticky(DOUBLE),
        ends: sticky(`${DOUBLE}(?!${DOUBLE})`),
        text: sticky(`[^"\\u201c-\\u201e$\`]+|(${DOUBLE})${DOUBLE}|[$\`]`),
        expands: true,
      },
    ],
    variable: /\$(?:\{([^}\n]{1,200})\}|((?:\w+:)?[\p{L}\p{N}_]+|[?^$]))|(?<=[\s,])@[\p{L}\p{N}_]+/uy,
    code: /[$@]?\(|@?\{/y,
    codeInQuotes: /\$\(/y,
    redirection: /[\d*]?>>?(&\d)?|</y,
    sign: /&&|\|\||[;|&\n)}]/y,
  },
  cmd: {
    gap: /(?:[^\S\n]|[,;]|\^\n)+/y,
    ends: /[\s,;|&<>]/y,
    plain: /[^\s"%!^()|&<>,;]+/y,
    escape: /\^([\s\S])/y,
    // A quote that is not closed ends with its line.
    quotes: [{ opens: /"/y, ends: /"|(?=\n)|$/y, text: /[^"%!\n]+|[%!]/y, expands: true }],
    variable:
      /%([^%\s:"]{1,200})%|%[^%\s:"]{1,200}:[^%\n]{1,200}%|%%?(?:~[a-z]*)?(?:\d|[a-z](?!\w))|!\w{1,200}!/iy,
    code: /(?<![^\s(])\(/y,
    redirection: /\d?(?:>>?|<)(&\d)?/y,
    sign: /&&|\|\||[|&\n]/y,
  },
  sh: {
    gap: /(?:[^\S\n]|\\\n|#[^\n]*)+/y,
    ends: /[\s;|&<>)]/y,
    plain: /[^\s'"`\\$(){;|&<>]+/y,
    escape: /\\([\s\S])/y,
    escapeInQuotes: /\\([$`"\\\n])/y,
    quotes: [
      { opens: /'/y, ends: /'/y, text: /[^']+/y },
      { opens: /"/y, ends: /"/y, text: /[^"$`\\]+|[$\\]/y, expands: true },
    ],
    // A list in braces stands for several words.
    variable: /\$(?:\{(\w+)\}|(\w+)|\{[^}\n]{1,200}\}|[?$!#@*-])|\{[^\s{}]{0,200},[^\s{}]{0,200}\}/y,
    code: /\$?\(|`/y,
    codeInQuotes: /\$\(|`/y,
    redirection: /(?:\d|&)?(?:>[>|]?|<<<|<<-?|<>?)(&(?:\d|-))?&?/y,
    sign: /&&|\|\||;;?|[|&\n)]/y,
  },
};
