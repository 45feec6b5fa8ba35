// Waiting, on the timers that tests can replace.

export const sleep = (ms: number) => new Promise<void>(resolve => setTimeout(resolve, ms));
