// Runs the program's own scripts in Windows PowerShell and waits for them. What they print is the answer; whatever
// goes wrong leaves it empty. A script's text never changes: what it works on travels in its environment.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt';
import { runChild } from '../processes/run-child';

export interface ScriptOptions {
  timeoutMs: number;
  data?: Record<string, string>;
  /** Of output; more is a failure. */
  maxBytes?: number;
}

const OUTPUT_LIMIT = 8 * 1024 * 1024;
const UNRESTRICTED = ['-ExecutionPolicy', 'Bypass'];

export const scriptText = (name: string) => readFileSync(join(__dirname, 'scripts', `${name}.ps1`), 'utf8');

/** Without the mark, Windows PowerShell reads a file in the machine's old code page. */
export const markedScript = (name: string) => `\ufeff${scriptText(name)}`;

const run = (args: string[], { timeoutMs, data, maxBytes = OUTPUT_LIMIT }: ScriptOptions): string =>
  attempt(() => {
    const { status, stdout } = spawnSync('powershell', ['-NoProfile', ...args], {
      env: { ...process.env, ...data },
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: timeoutMs,
      maxBuffer: maxBytes,
      windowsHide: true,
    });
    return status === 0 ? stdout : '';
  }, '');

/** As Base64, so that every character of the command arrives. PowerShell 7 would else tell its errors as XML. */
export const encodedCommand = (command: string): string[] => [
  ...UNRESTRICTED,
  '-OutputFormat',
  'Text',
  '-EncodedCommand',
  Buffer.from(command, 'utf16le').toString('base64'),
];

const XML_MARK = '#< CLIXML';
const XML_ENTITIES: Record<string, string> = { '&lt;': '<', '&gt;': '>', '&amp;': '&' };

/** What an encoded command has said of its errors: Windows PowerShell puts them into XML in any case. */
export function plainErrors(stderr: string): string {
  const [text = '', xml = ''] = stderr.split(XML_MARK);
  const errors = [...xml.matchAll(/<S S="Error">([^<]*)/g)].map(([, error]) => error);
  return (text + errors.join(''))
    .replace(/_x([\da-f]{4})_/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
    .replace(/&(?:lt|gt|amp);/g, entity => XML_ENTITIES[entity]!)
    .trim();
}

export const runEncoded = (name: string, options: ScriptOptions) =>
  run(encodedCommand(scriptText(name)), options);

export const runAsCommand = (name: string, options: ScriptOptions) =>
  run(['-NonInteractive', ...UNRESTRICTED, '-Command', scriptText(name)], options);

interface ScriptFile {
  args: string[];
  remove(): void;
}

/** Puts the script into a folder of its own, whose name begins with the prefix. */
function writeScript(name: string, prefix: string): ScriptFile {
  const folder = mkdtempSync(join(tmpdir(), prefix));
  const remove = () => attempt(() => rmSync(folder, { recursive: true, force: true }));
  try {
    const file = join(folder, 'run.ps1');
    writeFileSync(file, markedScript(name));
    return { args: [...UNRESTRICTED, '-File', file], remove };
  } catch (error) {
    remove();
    throw error;
  }
}

export function runAsFile(name: string, prefix: string, options: ScriptOptions): string {
  const script = attempt(() => writeScript(name, prefix));
  if (!script) return '';
  const output = run(script.args, options);
  script.remove();
  return output;
}

/** The same without holding the program up. What the script has said when its time is up is the answer. */
export async function askScript(name: string, prefix: string, options: ScriptOptions): Promise<string> {
  const script = attempt(() => writeScript(name, prefix));
  if (!script) return '';
  const { timeoutMs, data } = options;
  const env = { ...process.env, ...data };
  const { stdout } = await runChild('powershell', ['-NoProfile', ...script.args], {
    env,
    timeoutMs,
    utf8: true,
  });
  script.remove();
  return stdout;
}
