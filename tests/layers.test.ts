import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { globSync } from 'tinyglobby';
import { expect, it } from 'vitest';

const app = join(import.meta.dirname, '..', 'app');

/** From the top down: what a folder may load lies below it. */
const LAYERS = [
  'start-up',
  'splash',
  'renderer',
  'bridge',
  'modules/main/ipc',
  'modules/main/tool-hub',
  'modules/main/tools',
  'modules/main/recorder',
  'modules/main/replay',
  'modules/main/gui',
  'modules/main/pipeline',
  'modules/main/brain',
  'modules/main/shell-tool',
  'modules/main/media',
  'modules/main/web',
  'modules/main/engines',
  'modules/main/environment',
  'modules/main/permissions',
  'modules/main/own-windows',
  'modules/main/processes',
  'modules/main/data',
  'modules/main/files',
  'channels',
  'common',
];

/** A path that is loaded while the program runs; of a composed one, what stands before the first variable. */
const LATE_LOAD = /\b(?:require|import)\(\s*['"`](\.[^'"`$]*)/g;

const layerOf = (path: string) => LAYERS.findIndex(layer => `${path}/`.startsWith(`${layer}/`));

function loadsUpwards(file: string, text: string): string[] {
  const targets = [...text.matchAll(LATE_LOAD)].map(([, path]) =>
    join(dirname(file), path!).replaceAll('\\', '/'),
  );
  return targets.filter(target => layerOf(target) >= 0 && layerOf(target) < layerOf(file));
}

// The linter sees import statements, and of other ways to load a module only those that close a circle.
it('loads no module of a higher layer, be it ever so late', () => {
  expect(loadsUpwards('modules/main/data/x.ts', "require('../tools/read'); import('../files/y')")).toEqual([
    'modules/main/tools/read',
  ]);
  const files = globSync('**/*.ts', { cwd: app });
  expect(files.filter(file => file.startsWith('modules/') && layerOf(file) < 0)).toEqual([]);
  const upwards = files.flatMap(file =>
    loadsUpwards(file, readFileSync(join(app, file), 'utf8')).map(target => `${file} loads ${target}`),
  );
  expect(upwards).toEqual([]);
});
