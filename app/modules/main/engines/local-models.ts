// What the user has set for the local models, in `local-models.json` of the data root.
import { join } from 'node:path';
import { attempt } from '../../../common/attempt';
import { getVqrRoot } from '../data/vqr-root';
import { readRecord } from '../files/json-file';

/** Folders that the user may have chosen; the file holds more. */
type Folder = 'ollamaModelsDir' | 'comfyuiModelsDir' | 'comfyuiInstallDir';

/** None while there is no such file, or none that can be read. */
export function chosenFolder(name: Folder): string | undefined {
  const settings = attempt(() =>
    readRecord<{ [folder in Folder]?: unknown }>(join(getVqrRoot(), 'local-models.json')),
  );
  return settings?.[name] ? String(settings[name]) : undefined;
}
