// Answers the map of a project's files: from the last scan while it is fresh, else from a new one beside the main process.
import { type ChildProcess, fork } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import type { FileGraph, FileMap } from '../../../channels/brain';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { isRecord } from '../../../common/is-record';
import { makeFolder } from '../files/make-folder';
import { replaceFile } from '../files/replace-file';
import { scanGraph } from './impact-scanner';
import type { ScanAnswer } from './scan-worker';
import { userBrainDir } from './user-brain';

export const WORKER_TIMEOUT_MS = 60_000;
export const CACHE_TTL_MS = 300_000;

export async function map(rootPath: string): Promise<FileMap> {
  if (!rootPath || !existsSync(rootPath)) return { ok: false, error: '目录不存在' };
  const cached = await readDiskCache(rootPath);
  if (cached) return cached;
  const scan = await scanViaWorker(rootPath);
  if (scan.ok && scan.graph) {
    await writeDiskCache(rootPath, scan.graph, scan.ms);
    return { ok: true, graph: scan.graph, ms: scan.ms, via: 'worker' };
  }
  const failure = scan.ok ? '' : scan.error;
  try {
    const answer = scanSync(rootPath);
    if (answer.graph) await writeDiskCache(rootPath, answer.graph, answer.ms);
    return { ...answer, degradedFrom: failure || 'unknown' };
  } catch (error) {
    return { ok: false, error: `${failure} / 降级也失败：${messageOf(error)}` };
  }
}

/** Holds the program up, but shows the user something. */
export function scanSync(rootPath: string) {
  const start = Date.now();
  const graph = scanGraph(rootPath);
  return { ok: true, graph, ms: Date.now() - start, via: 'sync-fallback' } as const;
}

export const scanViaWorker = (rootPath: string) =>
  new Promise<ScanAnswer>(done => {
    let worker: ChildProcess;
    try {
      worker = fork(join(__dirname, 'scan-worker.js'), [rootPath], {
        execArgv: [],
        stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      });
    } catch (error) {
      done({ ok: false, error: `子进程启动失败：${messageOf(error)}` });
      return;
    }
    const settle = (answer: ScanAnswer) => {
      clearTimeout(timer);
      worker.kill();
      done(answer);
    };
    const fail = (error: string) => settle({ ok: false, error });
    const timer = setTimeout(fail, WORKER_TIMEOUT_MS, `扫描超时（>${WORKER_TIMEOUT_MS / 1000} 秒）`);
    worker.on('message', message => {
      if (!isRecord(message)) fail('子进程返回格式异常');
      else if (message['ok']) settle(message as ScanAnswer);
      else fail(String(message['error'] || '扫描失败'));
    });
    worker.on('error', error => fail(`子进程错误：${messageOf(error)}`));
    // Its end may be noticed before its answer has been read; this comes after both.
    worker.on('close', (code, signal) =>
      fail(`子进程未返回结果（退出码 ${code}${signal ? ` / ${signal}` : ''}）`),
    );
  });

/** The graph of the project that was looked at last. */
interface CacheEntry {
  root?: string;
  fp?: string;
  at?: number;
  ms?: number;
  graph?: FileGraph;
}

export function cacheFile(): string {
  const folder = userBrainDir();
  return folder ? join(folder, '.file-graph-cache.json') : join(tmpdir(), '.vqr-file-graph-cache.json');
}

/** Nothing unless the entry is of this project, fresh, and the project's main folders are as they were. */
export async function readDiskCache(rootPath: string): Promise<FileMap | undefined> {
  try {
    const entry = JSON.parse(await readFile(cacheFile(), 'utf8')) as CacheEntry;
    const { root, fp, at = 0, ms = 0, graph } = entry;
    if (!graph?.nodes || (root && root !== resolve(rootPath))) return undefined;
    if (Date.now() - at > CACHE_TTL_MS || (fp && fp !== fingerprint(rootPath))) return undefined;
    return { ok: true, graph, ms, via: 'disk-cache' };
  } catch {
    return undefined;
  }
}

export async function writeDiskCache(rootPath: string, graph: FileGraph, ms = 0): Promise<void> {
  const entry = { root: resolve(rootPath), fp: fingerprint(rootPath), at: Date.now(), ms, graph };
  try {
    const file = cacheFile();
    makeFolder(dirname(file));
    await replaceFile(file, JSON.stringify(entry));
  } catch {
    // The next request scans again.
  }
}

const MAIN_FOLDERS = ['.', 'ai', 'public/js', 'server', 'desktop/modules'];

/** Changes with every entry that comes or goes in one of them. */
const fingerprint = (root: string): string =>
  MAIN_FOLDERS.flatMap(folder => {
    const status = attempt(() => statSync(join(root, folder)));
    return status ? [`${folder}:${status.mtimeMs}`] : [];
  }).join('|');
