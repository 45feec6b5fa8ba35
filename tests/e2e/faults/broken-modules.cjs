// The modules of the main process that BROKEN_MODULES names can't be loaded.
const Module = require('node:module');
const { join } = require('node:path');

const folder = join(process.env.HOME, 'dist', 'app', 'modules', 'main');
const broken = new Set(process.env.BROKEN_MODULES.split(',').map(name => join(folder, `${name}.js`)));
const resolveFilename = Module._resolveFilename;

Module._resolveFilename = function (...request) {
  const file = resolveFilename.apply(this, request);
  if (broken.has(file)) throw new Error(`${request[0]} is damaged`);
  return file;
};
