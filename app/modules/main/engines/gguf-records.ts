// Downloads of language models that broke off. Each has a record beside what has arrived, by which pages offer to go on.
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import type { PendingDownload } from '../../../channels/engines';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { getVqrRoot } from '../data/vqr-root';
import { isDownload } from '../environment/download-record';
import { fileSize } from '../files/file-kind';
import { readRecord, writeRecord } from '../files/json-file';
import { chosenFolder } from './local-models';
import { preloadLog } from './preload-log';

export interface GgufRecord {
  /** The name that the model gets. */
  ollamaTag: string;
  ggufUrl: string;
  downloaded: number;
  total: number;
}

type Pending = Record<string, PendingDownload>;

const RECORD = '.state.json';
/** The last bytes may have been written after the record, or may never have reached the disk. */
const TOLERATED_BYTES = 1024 * 1024;

const log = (message: string) => preloadLog('Pending', message);

const ggufFolder = () => chosenFolder('ollamaModelsDir') ?? join(tmpdir(), 'vqr_gguf');

/** Where a model is fetched to. It goes when its runner has it, and never takes the place of a file of the user's own. */
export function placeForGguf(name: string): string {
  const file = join(ggufFolder(), name);
  const isFree = !existsSync(file) || isDownload(file) || existsSync(file + RECORD);
  return isFree ? file : join(ggufFolder(), `vqr-${name}`);
}

export const noteBroken = (file: string, record: GgufRecord) => writeRecord(file + RECORD, record);
export const forgetBroken = (file: string) => rmSync(file + RECORD, { force: true });

/** The record alone goes: what has come of the model is gone on with by whoever asks for it again. */
export function forgetBrokenModel(model: string): void {
  const folder = ggufFolder();
  for (const name of attempt(() => readdirSync(folder), [])) {
    const file = join(folder, name);
    const isMeant = name.endsWith(RECORD) && attempt(() => readRecord<GgufRecord>(file))?.ollamaTag === model;
    if (isMeant) rmSync(file, { force: true });
  }
}

/** By the model's name. Records that fit nothing any more go; what has arrived stays. */
export function findBrokenDownloads(): Pending {
  const found: Pending = {};
  try {
    const folder = ggufFolder();
    if (!existsSync(folder)) return found;
    for (const name of readdirSync(folder)) {
      if (name.endsWith(RECORD)) Object.assign(found, readBroken(join(folder, name)));
    }
    mergeLegacyPulls(found);
    const count = Object.keys(found).length;
    if (count > 0) log(`检测到 ${count} 个中断的下载可续传`);
    return found;
  } catch (error) {
    log(`扫描失败: ${messageOf(error)}`);
    return {};
  }
}

function readBroken(recordFile: string): Pending {
  const file = recordFile.slice(0, -RECORD.length);
  const size = fileSize(file);
  if (size === undefined) {
    rmSync(recordFile, { force: true });
    return {};
  }
  const record = attempt(() => readRecord<Partial<GgufRecord>>(recordFile));
  if (!record) return {};

  const { ollamaTag, ggufUrl = '', downloaded = 0, total = 0 } = record;
  const difference = Math.abs(downloaded - size);
  const entry = (done: number, most = Number.POSITIVE_INFINITY): PendingDownload => ({
    downloaded: done,
    total,
    percent: Math.min(Math.round((done / total) * 100), most),
    ggufUrl,
  });
  if (ollamaTag && total > 0 && difference <= TOLERATED_BYTES) {
    return { [ollamaTag]: entry(size || downloaded) };
  }
  const reason = difference > TOLERATED_BYTES ? `大小差=${difference}字节(>1MB)` : '缺少必要字段';
  log(`${basename(recordFile)} 状态不一致(${reason})，清理 state.json`);
  rmSync(recordFile, { force: true });
  if (total <= 0 || size === 0) return {};
  log(`${file} 保留 ${size} 字节(GGUF)，进度=${Math.round((size / total) * 100)}%`);
  return { [ollamaTag || basename(file)]: entry(size, 99) };
}

/** Older versions let the model runner itself fetch, and noted here what it had not finished. */
function mergeLegacyPulls(found: Pending): void {
  const file = join(getVqrRoot(), 'pending-legacy-pulls.json');
  if (!existsSync(file)) return;
  try {
    const pulls = Object.values(JSON.parse(readFileSync(file, 'utf8')) as Record<string, LegacyPull | null>);
    let merged = 0;
    for (const pull of pulls) {
      if (!pull?.ollamaTag || Object.hasOwn(found, pull.ollamaTag)) continue;
      const { ollamaTag, percent = 0 } = pull;
      found[ollamaTag] = { downloaded: 0, total: 0, percent, ggufUrl: '' };
      log(`恢复 ollama pull 中断: ${ollamaTag} (${percent}%)`);
      merged += 1;
    }
    rmSync(file, { force: true });
    if (merged > 0) log(`合并了 ${merged} 个 legacy pull 中断状态`);
  } catch (error) {
    log(`加载 legacy pull 状态失败: ${messageOf(error)}`);
  }
}

interface LegacyPull {
  ollamaTag?: string;
  percent?: number;
}
