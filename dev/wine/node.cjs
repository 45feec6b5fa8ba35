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

/** Wine starts a shell script, too, and Node.js doesn't survive that. Windows refuses it with this error. */
const { spawn } = ChildProcess.prototype;
ChildProcess.prototype.spawn = function (options) {
  const { file } = options;
  let isRefused = false;
  try {
    isRefused = /[\\/]/.test(file) && !isWindowsProgram(file);
  } catch {
    // A missing one has an error of its own.
  }
  if (isRefused) throw Object.assign(new Error(`spawn ${file} UNKNOWN`), { code: 'UNKNOWN' });
  return spawn.call(this, options);
};
