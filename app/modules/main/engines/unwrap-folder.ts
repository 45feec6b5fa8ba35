// Some archives hold the whole engine in one more folder: what is in there belongs a step higher.
import { existsSync } from 'node:fs';
import { cp, readdir, rename, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { runChild } from '../processes/run-child';
import { isInstalledIn } from './comfyui-layout';

const MOVE_MS = 300_000;

const namesIn = (folder: string) => readdir(folder).catch(() => [] as string[]);

/** The engine's sources lie in a folder of a similar name, which stays where it is. */
async function findWrapper(dir: string): Promise<string | undefined> {
  for (const name of await namesIn(dir)) {
    if (!name.toLowerCase().includes('comfyui')) continue;
    const inside = await namesIn(join(dir, name));
    if (inside.includes('ComfyUI') && inside.includes('python_embeded')) return join(dir, name);
  }
  return undefined;
}

/** Answers how many entries were moved. */
export async function unwrap(dir: string): Promise<number> {
  const wrapper = isInstalledIn(dir) ? undefined : await findWrapper(dir);
  if (!wrapper) return 0;
  const results: boolean[] = [];
  for (const name of await namesIn(wrapper)) {
    if (!existsSync(join(dir, name))) results.push(await move(join(wrapper, name), join(dir, name)));
  }
  await rmdir(wrapper).catch(() => {});
  if (results.includes(false)) {
    const { code } = await runChild(
      'robocopy',
      ['/E', '/MOVE', '/NFL', '/NDL', '/NJH', '/NJS', wrapper, dir],
      { timeoutMs: MOVE_MS, maxBytes: 0 },
    );
    if (code === 0) await rmdir(wrapper).catch(() => {});
  }
  return results.filter(Boolean).length;
}

/** What is held open can often still be copied. A part of it never has its name: it would be taken for the whole. */
async function move(from: string, to: string): Promise<boolean> {
  const part = `${to}.part`;
  try {
    await rename(from, to).catch(async () => {
      await cp(from, part, { recursive: true });
      await rename(part, to);
      await rm(from, { recursive: true });
    });
    return true;
  } catch {
    return false;
  } finally {
    await rm(part, { recursive: true, force: true }).catch(() => {});
  }
}
