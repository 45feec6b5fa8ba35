// Puts a freshly unpacked engine into its folder, over one that is there: models, extensions and pictures stay.
import { existsSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { placeFolder } from '../environment/place-folder';
import { failureOf, runChild } from '../processes/run-child';
import { installLayout, isInstalledIn } from './comfyui-layout';

const ANSWER_MS = 20_000;
const REMOVAL_MS = 600_000;

/** Some archives hold the whole engine in one more folder. Fails when there is none that runs. */
export async function findEngine(unpacked: string): Promise<string> {
  const wrappers = (await readdir(unpacked)).map(name => join(unpacked, name));
  const engine = [unpacked, ...wrappers].find(isInstalledIn);
  if (!engine) throw new Error('安装包里没有 ComfyUI');
  const failure = failureOf(
    await runChild(installLayout(engine).python, ['--version'], { timeoutMs: ANSWER_MS }),
  );
  if (failure) throw new Error(`ComfyUI 自带的 Python 无法运行（可能被杀毒软件拦截）: ${failure}`);
  return engine;
}

/**
 * Takes out the packages that come in another version: what is left of the old one would be loaded, or taken for the
 * version that is there. Those of the user's own extensions stay.
 */
async function removeReplacedPackages(engine: string, dir: string): Promise<void> {
  const { python } = installLayout(dir);
  if (!existsSync(python)) return;
  const coming = await readdir(join(engine, 'python_embeded', 'Lib', 'site-packages')).catch(() => []);
  const names = coming.flatMap(entry => /^(.+?)-[^-]+\.dist-info$/.exec(entry)?.[1] ?? []);
  // It can't go on with the others once it is gone itself.
  const replaced = names.filter(name => name !== 'pip');
  if (replaced.length === 0) return;
  await runChild(python, ['-m', 'pip', 'uninstall', '-y', ...replaced], {
    timeoutMs: REMOVAL_MS,
    maxBytes: 0,
  });
}

/** Answers how many entries it has put in place. */
export async function placeEngine(engine: string, dir: string): Promise<number> {
  const entries = await readdir(engine);
  // Whatever ends this half-way, a mixture of two engines doesn't count as one.
  await rm(installLayout(dir).main, { force: true });
  await removeReplacedPackages(engine, dir);
  await placeFolder(engine, dir, ['ComfyUI', 'main.py']);
  return entries.length;
}
