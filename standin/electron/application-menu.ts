// The menu that Electron gives a program which sets none. Windows without a frame don't show it, but take its keys.

interface Target {
  close(): void;
  webContents: { reload(): void };
}

/** By their key, pressed together with Ctrl. */
const ITEMS: Record<string, (window: Target) => void> = {
  w: window => window.close(),
  r: window => window.webContents.reload(),
};

let isThere = true;

export function removeDefaultMenu(): void {
  isThere = false;
}

export function chooseByKey(key: string, window: Target): void {
  if (isThere) ITEMS[key]?.(window);
}
