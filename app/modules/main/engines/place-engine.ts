// Puts a freshly unpacked engine into its folder, over one that is there: models, extensions and pictures stay.
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { placeFolder } from '../environment/place-folder';
import { isInstalledIn } from './comfyui-layout';

/** Some archives hold the whole engine in one more folder. Answers how many entries lay in there. */
export async function placeEngine(unpacked: string, dir: string): Promise<number> {
  const wrappers = (await readdir(unpacked)).map(name => join(unpacked, name));
  const engine = [unpacked, ...wrappers].find(isInstalledIn);
  if (!engine) throw new Error('安装包里没有 ComfyUI');
  const entries = await readdir(engine);
  await placeFolder(engine, dir, ['ComfyUI', 'main.py']);
  return engine === unpacked ? 0 : entries.length;
}
