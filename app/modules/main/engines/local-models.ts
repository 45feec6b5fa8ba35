// What the user has set for the local models, in `local-models.json` of the data root.
import { isAbsolute, join } from 'node:path';
import type { LocalModelConfig } from '../../../channels/engines';
import { attempt } from '../../../common/attempt';
import { getVqrRoot } from '../data/vqr-root';
import { changeRecord, readRecord } from '../files/json-file';
import { makeFolder } from '../files/make-folder';

type Settings = Partial<LocalModelConfig>;
/** Folders that the user may have chosen. */
type Folder = 'ollamaModelsDir' | 'comfyuiModelsDir' | 'comfyuiInstallDir';

export const localModelsFile = () => join(getVqrRoot(), 'local-models.json');

/** Fails when the file is damaged. */
const readSettings = (): Settings => readRecord<Settings>(localModelsFile()) ?? {};

export const NOTHING_SET: LocalModelConfig = { models: [], presets: {} };

/** Fails when the file is damaged. */
export function readLocalModels(): LocalModelConfig {
  const settings = readSettings();
  return { ...settings, models: settings.models || [], presets: settings.presets || {} };
}

/** Puts some settings into the file and leaves the others. */
export const saveLocalModels = (changes: object) =>
  changeRecord(localModelsFile(), settings => ({ ...settings, ...changes }));

/** Answers the folder; an empty text goes back to the usual one. */
export function chooseFolder(name: Folder, folder: string): string {
  if (folder && !isAbsolute(folder)) throw new Error(`请选择完整的文件夹路径: ${folder}`);
  if (folder) makeFolder(folder);
  saveLocalModels({ [name]: folder });
  return folder;
}

/** Fails when the file is damaged. */
export function readChosenFolder(name: Folder): string | undefined {
  const folder = readSettings()[name];
  return folder ? String(folder) : undefined;
}

/** None while there is no such file, or none that can be read. */
export const chosenFolder = (name: Folder) => attempt(() => readChosenFolder(name));
