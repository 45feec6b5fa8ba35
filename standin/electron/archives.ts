// Electron packs programs into archives of its own, and takes each such file for a folder unless told not to.
import { promises } from 'node:fs';

for (const look of ['lstat', 'stat'] as const) {
  const original = promises[look] as (path: unknown, ...rest: unknown[]) => Promise<object>;
  const lookLikeElectron = async (path: unknown, ...rest: unknown[]) => {
    const seen = await original(path, ...rest);
    const isArchive = !process.noAsar && /\.asar$/i.test(String(path));
    return isArchive ? Object.assign(seen, { isFile: () => false, isDirectory: () => true }) : seen;
  };
  Object.assign(promises, { [look]: lookLikeElectron });
}
