// What the gathering of the start-up data says of itself: on the console, and by it in the day's log.

export const preloadLog = (area: string, message: string): void =>
  console.log(`[Preload|${area}] ${message}`);
