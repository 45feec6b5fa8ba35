// Takes speech models out of the install folder, which an update rewrites.
import { copyFileSync, cpSync, existsSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { attempt } from '../../../common/attempt';

const MODEL_FOLDER = /^faster-whisper-(base|small|medium|large|large-v\d+)$/;

let done = false;

/** Runs once per start; a model that fails is tried again at the next start. */
export function importWhisperModels(source: string, target: string): void {
  if (done) return;
  done = true;
  for (const name of modelFolders(source)) {
    try {
      importModel(join(source, name), join(target, name));
    } catch {
      // The model stays where it is for the next start.
    }
  }
}

const modelFolders = (folder: string) =>
  attempt(() => readdirSync(folder), []).filter(entry => MODEL_FOLDER.test(entry));

/** `model.bin` marks a model as installed, so it comes last and only gets its name when it is whole. */
function importModel(source: string, target: string): void {
  const [model, installed] = [join(source, 'model.bin'), join(target, 'model.bin')];
  if (existsSync(installed) || !existsSync(model)) return;
  cpSync(source, target, { recursive: true, filter: path => basename(path) !== 'model.bin' });
  try {
    renameSync(model, installed);
  } catch {
    // Another drive: gigabytes to copy.
    copyFileSync(model, `${installed}.part`);
    renameSync(`${installed}.part`, installed);
  }
  rmSync(source, { recursive: true, force: true });
}
