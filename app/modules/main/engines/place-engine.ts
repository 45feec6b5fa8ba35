// Puts a freshly unpacked engine into its folder, over one that is there: models, extensions and pictures stay.
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { placeFolder } from '../environment/place-folder';
import { failureOf, runChild } from '../processes/run-child';
import { installLayout, isInstalledIn } from './comfyui-layout';

const ANSWER_MS = 20_000;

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

/** Answers how many entries it has put in place. */
export async function placeEngine(engine: string, dir: string): Promise<number> {
  const entries = await readdir(engine);
  await placeFolder(engine, dir, ['ComfyUI', 'main.py']);
  return entries.length;
}
