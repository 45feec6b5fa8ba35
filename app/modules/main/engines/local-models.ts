// What the user has set for the local models, in `local-models.json` of the data root.
import { join } from 'node:path';
import { attempt } from '../../../common/attempt';
import { getVqrRoot } from '../data/vqr-root';
import { readRecord } from '../files/json-file';

/** Folders that the user may have chosen; the file holds more. */
type Folder = 'ollamaModelsDir' | 'comfyuiModelsDir' | 'comfyuiInstallDir';

/** Fails when the file is damaged. */
export function readChosenFolder(name: Folder): string | undefined {
  const settings = readRecord<{ [folder in Folder]?: unknown }>(join(getVqrRoot(), 'local-models.json'));
  return settings?.[name] ? String(settings[name]) : undefined;
}

/** None while there is no such file, or none that can be read. */
export const chosenFolder = (name: Folder) => attempt(() => readChosenFolder(name));
