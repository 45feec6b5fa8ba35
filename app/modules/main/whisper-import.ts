// Takes speech models out of the install folder, which an update rewrites.
import { cpSync, existsSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';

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

function modelFolders(folder: string): string[] {
  try {
    return readdirSync(folder).filter(entry => MODEL_FOLDER.test(entry));
  } catch {
    return [];
  }
}

/** `model.bin` marks a model as installed, so the copy gets its final name only when it is whole. */
function importModel(source: string, target: string): void {
  if (existsSync(join(target, 'model.bin')) || !existsSync(join(source, 'model.bin'))) return;
  if (!existsSync(target) && moveAtOnce(source, target)) return;
  const partial = `${target}.part`;
  rmSync(partial, { recursive: true, force: true });
  cpSync(source, partial, { recursive: true });
  if (existsSync(target)) cpSync(target, partial, { recursive: true, force: false });
  rmSync(target, { recursive: true, force: true });
  renameSync(partial, target);
  rmSync(source, { recursive: true, force: true });
}

/** Works on one drive only, without copying the gigabytes of a model. */
function moveAtOnce(source: string, target: string): boolean {
  try {
    renameSync(source, target);
    return true;
  } catch {
    return false;
  }
}
