// The model files of the workflow engine: found, fetched, imported and removed, and never outside the models folders.
import { rm } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import type { SavedFile } from '../../../channels/engines';
import { getComfyUIBasedir } from '../data/vqr-root';
import { isOfOther, placePart, removeDownload } from '../environment/download-record';
import { copyOverFile } from '../files/copy-file';
import { beginningOf, fileSize, isFile, isFolder } from '../files/file-kind';
import { nameFault } from '../files/file-name';
import { filesBelow } from '../files/files-below';
import { makeFolder } from '../files/make-folder';
import { wayInside } from '../files/way-inside';
import { installLayout } from './comfyui-layout';
import { contentOf, createMeter } from './download';
import { failIfListed, listedAsDownload } from './listed-work';
import { chosenFolder } from './local-models';
import type { ModelShared } from './model-shared';
import type { Report } from './ollama-models';

type Shared = Pick<ModelShared, 'writeLog' | 'downloadWithResume' | '_modelDownloads'>;

const USUAL_KIND = 'checkpoints';

/** Until it is whole, a model has a name that the engine doesn't take for one. */
const unfinished = (file: string) => `${file}.part`;

/** The engine reads both: the one that the user chose, and its own. */
function modelsFolders(): string[] {
  const own = installLayout(getComfyUIBasedir()).models;
  return [chosenFolder('comfyuiModelsDir') ?? own, own];
}

export const modelsFolder = () => modelsFolders()[0]!;

/** Each kind of model has a folder of its own. Fails for names that lead out of the models folders. */
export function placeOf(name: string, kind: string, folder = modelsFolder()): string {
  const root = modelsFolders().find(models => wayInside(models, resolve(folder)) !== undefined);
  if (!root) throw new Error(`目标文件夹不在模型目录内: ${folder}`);
  const isRoot = wayInside(root, resolve(folder)) === '';
  const usual = isRoot ? USUAL_KIND : '';
  const place = join(folder, kind || usual, name);
  const fault = name && wayInside(root, place) ? nameFault(place) : '文件名不合法';
  if (fault) throw new Error(fault);
  return place;
}

/** Which of these models are there, whatever folder they lie in. */
export async function findModels(names: string[]): Promise<Record<string, boolean>> {
  const found: string[] = [];
  for (const folder of new Set(modelsFolders())) {
    if (!isFolder(folder)) continue;
    for await (const { way } of filesBelow(folder)) found.push(`/${way}`.toLowerCase());
  }
  const isThere = (name: string) => {
    const end = `/${name.replaceAll('\\', '/')}`.toLowerCase();
    return found.some(way => way.endsWith(end));
  };
  return Object.fromEntries(names.map(name => [name, isThere(name)]));
}

export async function fetchModel(
  shared: Shared,
  url: string,
  file: string,
  report: Report,
): Promise<SavedFile | { success: false; error: string }> {
  const model = basename(file);
  if (isFile(file)) {
    if (isOfOther(file, contentOf(url))) throw new Error(nameIsTaken(model));
    return { success: true, path: file, skipped: true };
  }
  failIfListed(shared._modelDownloads, file);
  makeFolder(dirname(file));
  const result = await shared.downloadWithResume({
    key: file,
    url,
    destPath: unfinished(file),
    onProgress: report(model, 'download'),
    onLog: text => shared.writeLog('信息', '环境部署', `${model}: ${text}`),
    async onComplete() {
      await refusePage(unfinished(file));
      // Its record tells it from another model of this name.
      await placePart(unfinished(file), file);
      await removeDownload(unfinished(file));
    },
  });
  return result.success ? { success: true, path: file } : result;
}

const nameIsTaken = (model: string) => `模型目录里已有同名文件「${model}」，请先删除它或给新文件改名`;

/** Sites that want a login first answer with a page as if it were the model. */
async function refusePage(file: string): Promise<void> {
  if (!/^\s*<(!doctype|html)/i.test(String(await beginningOf(file, 64)))) return;
  await removeDownload(file);
  throw new Error('下载到的是网页而不是模型文件：该地址可能需要先登录');
}

/** The user's own file stays where it is, and so does a model that has its name already. */
export async function importModel(
  { _modelDownloads }: Shared,
  source: string,
  kind: string,
  report: Report,
): Promise<SavedFile> {
  const model = basename(source);
  const file = placeOf(model, kind);
  if (resolve(source) === resolve(file)) return { success: true, path: file, skipped: true };
  if (isFile(file)) throw new Error(nameIsTaken(model));
  const size = fileSize(source);
  if (size === undefined) throw new Error(`文件不存在: ${source}`);
  makeFolder(dirname(file));
  const { onBytes } = createMeter(report(model, 'import'));
  return listedAsDownload(_modelDownloads, file, file, async signal => {
    await copyOverFile(source, file, copied => {
      signal.throwIfAborted();
      onBytes(copied, size);
    });
    return { success: true, path: file };
  });
}

/** Also what has come of one that isn't whole. */
export async function deleteModelFile(file: string): Promise<void> {
  if (![file, unfinished(file)].some(isFile)) throw new Error(`文件不存在: ${file}`);
  await rm(file, { force: true });
  for (const download of [file, unfinished(file)]) await removeDownload(download);
}
