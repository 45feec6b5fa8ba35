// Programs whose end is waited for get more time than they would on a user's machine: a busy one takes long to start them,
// and no test is about these limits.
const childProcess = require('node:child_process');

const FACTOR = 10;
const { spawnSync } = childProcess;
childProcess.spawnSync = (program, ...rest) =>
  spawnSync(
    program,
    ...rest.map(given => (given?.timeout ? { ...given, timeout: given.timeout * FACTOR } : given)),
  );
