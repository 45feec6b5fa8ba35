// Linux only: it needs the compiler of Debian.
// No PowerShell runs here, so at least each of the program's scripts is read by its grammar and the C# in it compiled.
import { execFile, spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { globSync } from 'tinyglobby';
import { beforeAll, describe, expect, it } from 'vitest';
import { Language, type Node, Parser } from 'web-tree-sitter';
// @ts-expect-error It has no types.
import { compileHelpers, compiler } from '../../dev/helpers.mjs';

const require = createRequire(import.meta.url);
const root = join(import.meta.dirname, '..', '..');
const scripts = globSync('{app,ai,scripts}/**/*.ps1', { cwd: root });
const read = (file: string) => readFileSync(join(root, file), 'utf8');

const parser = await Parser.init().then(() => new Parser());
beforeAll(async () => {
  parser.setLanguage(
    await Language.load(require.resolve('tree-sitter-powershell/tree-sitter-powershell.wasm')),
  );
});

const firstFault = (node: Node): Node | undefined =>
  node.isError || node.isMissing ? node : node.children.map(child => firstFault(child!)).find(Boolean);

/** `line: text` of the first place that is no PowerShell. */
function faultIn(script: string): string | undefined {
  const fault = firstFault(parser.parse(script)!.rootNode);
  return fault && `${fault.startPosition.row + 1}: ${fault.text.slice(0, 60)}`;
}

it('the grammar finds mistakes', () => {
  expect(faultIn('if ($a) { "b" }')).toBeUndefined();
  expect(faultIn('$a = 1\nif ($a { "b" }')).toMatch(/^2: /);
});

it.each(scripts)('%s is PowerShell', file => {
  const script = read(file);
  expect(faultIn(script)).toBeUndefined();
  // Without the mark, Windows PowerShell reads other characters as those of the machine's old code page.
  if (!script.startsWith('\ufeff')) expect(script).toMatch(/^[\0-\x7f]*$/);
});

it('scripts with C# are files of their own, which the other tests find', () => {
  const modules = globSync('{app,ai}/**/*.ts', { cwd: root });
  expect(modules.filter(file => read(file).includes('Add-Type -TypeDefinition'))).toEqual([]);
});

describe.skipIf(spawnSync(compiler, ['--version']).error)('C#', () => {
  const folder = mkdtempSync(join(tmpdir(), 'csharp-'));
  const embedded = scripts.flatMap(file =>
    [...read(file).matchAll(/@'\r?\n(.*?)\r?\n'@/gs)].map(([, code = '']) => [file, code] as const),
  );

  it.concurrent.each(embedded)('in %s compiles', async (file, code) => {
    const source = join(folder, `${file.replaceAll('/', '-')}.cs`);
    writeFileSync(source, code);
    await promisify(execFile)(compiler, ['-langversion:5', '-target:library', `-out:${source}.dll`, source]);
  });

  it('of the helper programs compiles', () => compileHelpers(folder));

  it('says how its text is encoded', () => {
    for (const file of globSync('app/native/*.cs', { cwd: root })) {
      if (!read(file).startsWith('\ufeff')) expect(read(file)).toMatch(/^[\0-\x7f]*$/);
    }
  });
});
