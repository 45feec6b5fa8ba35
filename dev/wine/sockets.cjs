// Loaded into each Node.js under wine, where a socket that is to be kept alive can't connect.
const { Socket } = require('node:net');

Socket.prototype.setKeepAlive = function () {
  return this;
};
