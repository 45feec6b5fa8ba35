// Small packages as pip fetches them from an index, and a Python that keeps them to itself.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ServedFile } from './file-server';

/** The libraries that the program's own scripts load have stand-ins there. */
const MODULES = join(import.meta.dirname, 'scripts', 'engines');

const BUILD = `
import json, os, sys, zipfile
modules, folder, packages = sys.argv[1], sys.argv[2], json.loads(sys.argv[3])
for name, (version, imported) in packages.items():
    stem = f"{name.replace('-', '_')}-{version}"
    files = {f"{stem}.dist-info/METADATA": f"Metadata-Version: 2.1\\nName: {name}\\nVersion: {version}\\n"}
    files[f"{stem}.dist-info/WHEEL"] = "Wheel-Version: 1.0\\nRoot-Is-Purelib: true\\nTag: py3-none-any\\n"
    for module in imported:
        source = os.path.join(modules, module)
        if os.path.isdir(source):
            for place, _, names in os.walk(source):
                for file in (os.path.join(place, name) for name in names if name.endswith(".py")):
                    files[os.path.relpath(file, modules)] = open(file).read()
        else:
            files[f"{module}.py"] = open(f"{source}.py").read() if os.path.exists(f"{source}.py") else ""
    record = f"{stem}.dist-info/RECORD"
    files[record] = "".join(f"{path},,{len(text.encode())}\\n" for path, text in files.items()) + f"{record},,\\n"
    with zipfile.ZipFile(os.path.join(folder, f"{stem}-py3-none-any.whl"), "w") as wheel:
        for path, text in files.items():
            wheel.writestr(path, text)
`;

/** By name: the version, and what is imported of it. Answers the index pages and the packages themselves. */
export function makePackages(packages: Record<string, [version: string, modules: string[]]>) {
  const folder = mkdtempSync(join(tmpdir(), 'wheels-'));
  execFileSync('python3', ['-c', BUILD, MODULES, folder, JSON.stringify(packages)]);
  const files: Record<string, ServedFile> = {};
  for (const wheel of readdirSync(folder)) {
    const name = wheel.split('-')[0]!.replaceAll('_', '-').toLowerCase();
    files[wheel] = { body: readFileSync(join(folder, wheel)) };
    files[name] = { body: Buffer.from(`<a href="/${wheel}">${wheel}</a>`), type: 'text/html' };
  }
  return files;
}

const [PYTHON, PIP] = execFileSync(
  'python3',
  ['-c', 'import sys, pip; print(sys.executable); print(*pip.__path__)'],
  { encoding: 'utf8' },
).split('\n');

/** Its packages lie beside it. It makes others like itself. */
export const OWN_PYTHON = `#!/bin/sh
if [ "$1 $2" = '-m venv' ]; then mkdir -p "$3/Scripts" && exec cp "$0" "$3/Scripts/python.exe"; fi
own="$0.packages"
if [ ! -d "$own" ]; then
  '${PYTHON}' -m venv --without-pip "$own.$$" && cd "$own.$$"/lib/python3*/site-packages && ln -s '${PIP}' pip
  # pip removes a folder in which it sees no other file, and sees no links.
  touch keep && cd - >/dev/null
  mv -T "$own.$$" "$own" 2>/dev/null || rm -r "$own.$$"
fi
exec "$own/bin/python" "$@"
`;
