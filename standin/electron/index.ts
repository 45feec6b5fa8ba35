// The shell's API over an installed Chromium, as far as the program uses it.
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const paths: Record<string, string> = { userData: join(tmpdir(), 'velquor-desktop') };

export const app = {
  isPackaged: false,
  getPath: (name: string) => paths[name] ?? join(tmpdir(), name),
  setPath: (name: string, path: string) => {
    paths[name] = path;
  },
};
