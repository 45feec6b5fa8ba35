// Lets the module names `electron` and, without Windows, `robotjs` stand for their stand-ins. Loaded before the program
// where the real ones can't run.
import { createRequire } from 'node:module';
import { join } from 'node:path';

type Resolver = (request: string, ...rest: unknown[]) => string;
const loader = createRequire(__filename)('node:module') as { _resolveFilename: Resolver };
const resolveFilename = loader._resolveFilename;

loader._resolveFilename = function (this: unknown, request, ...rest) {
  if (request === 'electron') return join(__dirname, 'electron', 'index.js');
  if (request === 'robotjs' && process.platform !== 'win32') return join(__dirname, 'desktop', 'robot.js');
  return resolveFilename.call(this, request, ...rest);
};
