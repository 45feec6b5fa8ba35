// What is waited for a minute gets a moment.
const { setTimeout } = globalThis;
globalThis.setTimeout = (callback, delay, ...rest) =>
  setTimeout(callback, delay === 60_000 ? 500 : delay, ...rest);
