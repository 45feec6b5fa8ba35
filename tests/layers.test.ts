import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { globSync } from 'tinyglobby';
import { expect, it } from 'vitest';

const root = join(import.meta.dirname, '..');

/** From the top down: what a folder may load lies below it. */
const LAYERS: Record<string, string> = {
  'app/main.ts': 'the start, read as a table of contents',
  'app/start-up': 'one module for each step of it',
  'app/splash': 'what is seen meanwhile',
  'app/renderer': 'all local pages',
  'app/bridge': 'what pages may call',
  'app/modules/main/ipc': 'answers the requests of pages',
  'app/modules/main/tool-hub': "runs a page's tool instruction",
  'app/modules/main/tools': "the agent's tools, their registry and kit",
  'app/modules/main/recorder': 'records what the user does',
  'app/modules/main/replay': 'does it again',
  'app/modules/main/gui': "other programs' windows: find, observe, drive",
  'app/modules/main/pipeline': 'the guarded way of a coding task',
  'app/modules/main/brain': 'project memory and cockpit',
  'app/modules/main/shell-tool': 'command runs, and what is too dangerous',
  'app/modules/main/media': 'pictures, voices and files of a conversation',
  'app/modules/main/web': 'web pages as text',
  'app/modules/main/engines': 'local AI engines: install, start, models',
  'app/modules/main/environment': 'what the machine has and lacks',
  'app/modules/main/permissions': 'what the agent may change, and who is asked',
  'app/modules/main/own-windows': "the program's own windows",
  'app/modules/main/processes': 'child processes, PowerShell, Python',
  'app/modules/main/data': 'where everything lies, and the stores',
  'app/modules/main/files': 'primitives on files and text encodings',
  'app/channels': 'the contract between pages and main process',
  'app/common': 'helpers and types that everybody shares',
};

/** What no order says: who loads nothing but this, beside what lies in the same folder. */
const LIMITS: [folder: string, allowed: RegExp, because: string][] = [
  [
    'app/renderer',
    /^app\/(?:channels|common|bridge|settings|program)\b/,
    'pages have no part in the main process',
  ],
  ['app/bridge', /^app\/(?:channels|common|settings|program)\b/, 'pages have no part in the main process'],
  ['ai', /^app\/(?:common|settings|modules\/main\/files)\b/, 'the brain kit runs without the program'],
];

/** A module's path in any way to load it; of a composed one, what stands before the first variable. */
const LOAD = /(?:\bfrom\s*|\bimport\s+|\b(?:require|import)\(\s*)['"`](\.[^'"`$]*)/g;

const layers = Object.keys(LAYERS);
const layerOf = (path: string) => layers.findIndex(layer => `${path}/`.startsWith(`${layer}/`));

/** Answers what a file loads against the order, with the reason. */
function faultsIn(file: string, text: string): string[] {
  const targets = [...text.matchAll(LOAD)].map(([, path = '']) =>
    join(dirname(file), path).replaceAll('\\', '/'),
  );
  return [...new Set(targets)].flatMap(target => {
    const limit = LIMITS.find(([folder, allowed]) => {
      return file.startsWith(`${folder}/`) && !target.startsWith(`${folder}/`) && !allowed.test(target);
    });
    if (limit) return [`${file} loads ${target}: ${limit[2]}`];
    if (file.startsWith('app/') && target.startsWith('standin/')) return [`${file} loads a stand-in`];
    return layerOf(target) >= 0 && layerOf(target) < layerOf(file)
      ? [`${file} loads ${target}, higher up`]
      : [];
  });
}

it('loads no module of a higher layer, be it ever so late, and finds each trespass', () => {
  const faults = (file: string, text: string) => faultsIn(file, text).length;
  expect(faults('app/modules/main/gui/x.ts', "import type { A } from '../recorder/state';")).toBe(1);
  expect(faults('app/modules/main/data/x.ts', "require('../tools/read'); import('../files/y')")).toBe(1);
  expect(faults('app/renderer/x.page.ts', "import { a } from '../modules/main/files/y';")).toBe(1);
  expect(faults('ai/x/y.ts', "import '../../app/modules/main/data/y';")).toBe(1);

  const files = globSync(['app/**/*.ts', 'ai/**/*.ts'], { cwd: root });
  expect(files.filter(file => file.startsWith('app/modules/') && layerOf(file) < 0)).toEqual([]);
  expect(files.flatMap(file => faultsIn(file, readFileSync(join(root, file), 'utf8')))).toEqual([]);
});
