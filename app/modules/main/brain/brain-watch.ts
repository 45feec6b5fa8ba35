// Watches the open project for changes that no lock covers.

/** Closes the running watcher; none is started yet. */
export function stop(): void {}
