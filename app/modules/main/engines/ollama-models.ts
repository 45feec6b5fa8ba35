// The models of the model runner: fetched, imported, loaded and removed through its server.
import { createHash } from 'node:crypto';
import { basename, dirname } from 'node:path';
import type { ModelReply } from '../../../channels/engines';
import { recordedTotal, removeDownload } from '../environment/download-record';
import { fileSize } from '../files/file-kind';
import { makeFolder } from '../files/make-folder';
import { CANCELLED, createMeter, fileNameIn, type OnProgress } from './download';
import { importGguf, requireGguf } from './gguf-import';
import { forgetBroken, noteBroken, placeForGguf } from './gguf-records';
import { cancellable, failIfListed, listedAsDownload } from './listed-work';
import type { ModelShared } from './model-shared';
import { answerOf, askOllama, type OllamaRecord, requireSuccess } from './ollama-api';

type Shared = Pick<ModelShared, 'writeLog' | 'downloadWithResume' | '_modelDownloads'>;
/** What a page is told while it waits. */
export type Report = (model: string, phase: 'download' | 'import') => OnProgress;

/** Less is fetched again from the first byte. */
const WORTH_RESUMING = 1024 * 1024;

function named(model: string): string {
  if (!model) throw new Error('未指定模型');
  return model;
}

export const runningModels = async () =>
  (await answerOf('/api/ps', undefined, { method: 'GET' })).models ?? [];

/** Takes a model out of the memory. */
export const unloadModel = (model: string) =>
  answerOf('/api/generate', { model: named(model), keep_alive: 0 });

export const deleteModel = (model: string) =>
  answerOf('/api/delete', { model: named(model) }, { method: 'DELETE' });

/** What the runner takes for a name, from that of a file. A name without Latin letters gets one that no other file has. */
function modelNameOf(file: string): string {
  const name = basename(file);
  const latin = name
    .replace(/\.gguf$/i, '')
    .toLowerCase()
    .replace(/[^a-z\d._-]+/g, '-')
    .replace(/^[._-]+/, '');
  return latin || `model-${createHash('sha256').update(name).digest('hex').slice(0, 8)}`;
}

export const importLocalModel = (
  shared: Shared,
  file: string,
  tag: string,
  report: Report,
): Promise<ModelReply> => {
  const model = tag || modelNameOf(file);
  return listedAsDownload(shared._modelDownloads, model, file, async signal => {
    await requireGguf(file);
    await importGguf(file, model, signal, createMeter(report(model, 'import')).onBytes);
    return { success: true, model };
  });
};

/** From the address of a model file, else from the runner's own registry. */
export const pullModel = (shared: Shared, source: string, tag: string, report: Report) =>
  /^https?:/i.test(source)
    ? fetchGguf(shared, source, tag, report)
    : pullFromRegistry(shared, named(tag || source), report);

const pullFromRegistry = (shared: Shared, model: string, report: Report): Promise<ModelReply> =>
  listedAsDownload(shared._modelDownloads, model, '', async signal => {
    const { onBytes } = createMeter(report(model, 'download'));
    const layers = new Map<string, OllamaLayer>();
    let last: OllamaRecord = {};
    for await (const record of askOllama('/api/pull', { model }, { signal })) {
      last = record;
      const { digest, total = 0, completed = 0 } = record;
      if (!digest) continue;
      layers.set(digest, { total, completed });
      const all = [...layers.values()];
      const sum = (member: keyof OllamaLayer) => all.reduce((bytes, layer) => bytes + layer[member], 0);
      onBytes(sum('completed'), sum('total'));
    }
    requireSuccess(last);
    return { success: true, model };
  });

type OllamaLayer = Record<'total' | 'completed', number>;

/** What has come of a download that fails is noted, so that a page can offer to go on with it. */
async function fetchGguf(shared: Shared, url: string, tag: string, report: Report): Promise<ModelReply> {
  const name = fileNameIn(url);
  const file = placeForGguf(name);
  const model = tag || modelNameOf(name);
  failIfListed(shared._modelDownloads, model);
  makeFolder(dirname(file));
  const result = await shared.downloadWithResume({
    key: model,
    url,
    destPath: file,
    onProgress: report(model, 'download'),
    onLog: text => shared.writeLog('信息', '环境部署', `${model}: ${text}`),
    async onComplete(slot) {
      await requireGguf(file).catch(async error => {
        await removeDownload(file);
        throw error;
      });
      const { onBytes } = createMeter(report(model, 'import'));
      await cancellable(slot, signal => importGguf(file, model, signal, onBytes));
      await removeDownload(file);
    },
  });
  const downloaded = fileSize(file) ?? 0;
  if (result.success || result.error === CANCELLED) forgetBroken(file);
  else if (downloaded > WORTH_RESUMING) {
    noteBroken(file, { ollamaTag: model, ggufUrl: url, downloaded, total: recordedTotal(file) ?? 0 });
  }
  return result.success ? { success: true, model } : result;
}
