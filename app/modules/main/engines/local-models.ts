// What the user has set for the local models, in `local-models.json` of the data root.
import { join } from 'node:path';
import type { LocalModelConfig } from '../../../channels/engines';
import { attempt } from '../../../common/attempt';
import { getVqrRoot } from '../data/vqr-root';
import { readRecord, writeRecord } from '../files/json-file';

type Settings = Partial<LocalModelConfig>;
/** Folders that the user may have chosen. */
type Folder = 'ollamaModelsDir' | 'comfyuiModelsDir' | 'comfyuiInstallDir';

export const localModelsFile = () => join(getVqrRoot(), 'local-models.json');

/** Fails when the file is damaged. */
const readSettings = (): Settings => readRecord<Settings>(localModelsFile()) ?? {};

export function readLocalModels(): LocalModelConfig {
  const settings = readSettings();
  return { ...settings, models: settings.models || [], presets: settings.presets || {} };
}

/** Puts some settings into the file and leaves the others. Nothing is written over a file that can't be read. */
export const saveLocalModels = (changes: object): void =>
  writeRecord(localModelsFile(), { ...readSettings(), ...changes });

/** Fails when the file is damaged. */
export function readChosenFolder(name: Folder): string | undefined {
  const folder = readSettings()[name];
  return folder ? String(folder) : undefined;
}

/** None while there is no such file, or none that can be read. */
export const chosenFolder = (name: Folder) => attempt(() => readChosenFolder(name));
