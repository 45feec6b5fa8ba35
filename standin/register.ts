// Lets module names stand for their stand-ins: `electron` and, where they are missing, `robotjs` and `node:sqlite`. Loaded
// before the program where the real ones can't run.
import { createRequire, isBuiltin } from 'node:module';
import { join } from 'node:path';

type Resolver = (request: string, ...rest: unknown[]) => string;
type Loader = (request: string, ...rest: unknown[]) => unknown;
const loader = createRequire(__filename)('node:module') as { _resolveFilename: Resolver; _load: Loader };
const { _resolveFilename: resolveFilename, _load: load } = loader;

loader._resolveFilename = function (this: unknown, request, ...rest) {
  if (request === 'electron') return join(__dirname, 'electron', 'index.js');
  if (request === 'robotjs' && process.platform !== 'win32') return join(__dirname, 'desktop', 'robot.js');
  return resolveFilename.call(this, request, ...rest);
};

// Node.js looks for its own modules before it resolves any name.
if (!isBuiltin('node:sqlite')) {
  loader._load = function (this: unknown, request, ...rest) {
    return load.call(this, request === 'node:sqlite' ? join(__dirname, 'sqlite.js') : request, ...rest);
  };
}
