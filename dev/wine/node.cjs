// Loaded into each Node.js under wine, for what it can't do there.
const { ChildProcess } = require('node:child_process');
const { closeSync, openSync, readSync } = require('node:fs');
const { Socket } = require('node:net');

/** A socket that is to be kept alive can't connect. */
Socket.prototype.setKeepAlive = function () {
  return this;
};

function isWindowsProgram(file) {
  const start = Buffer.alloc(2);
  const opened = openSync(file);
  readSync(opened, start);
  closeSync(opened);
  return start.toString() === 'MZ';
}

const { spawn } = ChildProcess.prototype;
const MOST_TRIES = 5;

/** Now and then wine can't start a program, and can at once after. The test runner would lose a worker for good. */
function start(child, options) {
  const { onexit } = child._handle;
  for (let tries = 1; ; tries++) {
    try {
      // Node.js adds to the variables.
      return spawn.call(child, { ...options, envPairs: [...options.envPairs] });
    } catch (error) {
      if (error.code !== 'UNKNOWN' || tries === MOST_TRIES) throw error;
      // The failure has closed it.
      child._handle = Object.assign(new ChildProcess()._handle, { onexit });
    }
  }
}

/** Wine starts a shell script, too, and Node.js doesn't survive that. Windows refuses it with this error. */
ChildProcess.prototype.spawn = function (options) {
  const { file } = options;
  let isRefused = false;
  try {
    isRefused = /[\\/]/.test(file) && !isWindowsProgram(file);
  } catch {
    // A missing one has an error of its own.
  }
  if (isRefused) throw Object.assign(new Error(`spawn ${file} UNKNOWN`), { code: 'UNKNOWN' });
  return start(this, options);
};
