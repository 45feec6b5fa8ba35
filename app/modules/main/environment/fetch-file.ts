// Fetches a file into its place, or the rest of it: one try at one address, the piece that all downloads share.
import { type FileHandle, open, truncate } from 'node:fs/promises';
import { type Agent, type ClientRequest, get, type IncomingMessage } from 'node:http';
import { get as getSecurely } from 'node:https';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { onFailedFlush } from '../files/replace-file';
import {
  contentOf,
  FLUSHED_AT,
  noteBeginning,
  partOf,
  placePart,
  recordedTotal,
  removeDownload,
  resumePoint,
} from './download-record';

export interface FetchOptions {
  /** Names what is fetched: only bytes of the same content are gone on with. By default the address tells. */
  content?: string;
  agent?: Agent;
  /** Gets each request that is made, so that a cancellation can end it. */
  onRequest?(request: ClientRequest): void;
  /** Hears how much of the file is there. The total is 0 while nobody has told it. */
  onBytes?(done: number, total: number): void;
  /** Judges what has come, before it takes the place of half a download from elsewhere. A wrong file is deleted. */
  isRight?(file: string): Promise<boolean>;
}

export type Fetched =
  /** `wasWhole`: nothing was missing. */
  | { ok: true; wasWhole?: true }
  /** With the server's status when it refused. */
  | { ok: false; reason: string; status?: number };

export const CANNOT_RESUME = '源不支持断点续传(返回200,半截未覆盖)';
export const NO_ANSWER = '连接超时(60秒无响应头)';
export const STALLED = '下载停滞(60秒无新数据)';
export const WRONG_FILE = '文件校验未通过';
export const DISK_FULL = '磁盘空间不足，请清理后重试';
export const NO_CONNECTION = '请求失败(网络错误)';

const SILENCE_MS = 60_000;
const MAX_REDIRECTS = 5;

/** Some content networks slow down or drop whatever is no browser. */
const HEADERS = {
  'User-Agent':
    'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/126.0.0.0 Safari/537.36',
  Accept: '*/*',
  'Accept-Encoding': 'identity',
};

class Failure extends Error {
  constructor(
    reason: string,
    readonly status?: number,
  ) {
    super(reason);
  }
}

function fail(reason: string, status?: number): never {
  throw new Failure(reason, status);
}

/** Ends the request when nothing has come for too long. Redirects don't count as something. */
function watchForSilence() {
  let request: ClientRequest | undefined;
  let reason: string | undefined;
  let hasBody = false;
  const timer = setTimeout(() => {
    reason = hasBody ? STALLED : NO_ANSWER;
    request?.destroy();
  }, SILENCE_MS);
  return {
    over(next: ClientRequest) {
      request = next;
    },
    hear() {
      hasBody = true;
      timer.refresh();
    },
    end: () => clearTimeout(timer),
    reason: () => reason,
    drop: () => request?.destroy(),
  };
}

/** Never fails. What has arrived stays there for the next try. */
export async function fetchFile(url: string, file: string, options: FetchOptions = {}): Promise<Fetched> {
  const watch = watchForSilence();
  const ask = (address: URL, from: number) =>
    new Promise<IncomingMessage>((resolve, reject) => {
      const headers = from > 0 ? { ...HEADERS, Range: `bytes=${from}-` } : HEADERS;
      const send = address.protocol === 'https:' ? getSecurely : get;
      const request = send(address, { headers, agent: options.agent }, resolve);
      request.on('error', () => reject(new Failure(NO_CONNECTION)));
      watch.over(request);
      options.onRequest?.(request);
    });

  try {
    const content = options.content ?? contentOf(url);
    const part = partOf(file, content);
    const { reply, from } = await askForRest(url, part, resumePoint(part, content), ask);
    if (reply.statusCode === 416) {
      await placePart(part, file);
      return { ok: true, wasWhole: true };
    }

    const total = totalOf(reply);
    const target = await openAt(part, from).catch(() => fail('无法创建本地写入流'));
    try {
      noteBeginning(part, { content, total });
      await receive(reply, target, received => {
        watch.hear();
        options.onBytes?.(from + received, total);
      });
      watch.end();
      await flush(target);
    } finally {
      await target.close();
    }
    if (options.isRight && !(await options.isRight(part).catch(() => false))) {
      await removeDownload(part);
      fail(WRONG_FILE);
    }
    await placePart(part, file);
    return { ok: true };
  } catch (error) {
    const { message, status } = error instanceof Failure ? error : new Failure('连接中断(网络异常)');
    return { ok: false, reason: watch.reason() ?? message, ...(status && { status }) };
  } finally {
    watch.end();
    watch.drop();
  }
}

/** Follows redirects, and starts afresh where what is there turns out to be part of another file. */
async function askForRest(
  url: string,
  file: string,
  resumeFrom: number,
  ask: (address: URL, from: number) => Promise<IncomingMessage>,
): Promise<{ reply: IncomingMessage; from: number }> {
  let address = attempt(() => new URL(url)) ?? fail('请求构造异常');
  let from = resumeFrom;
  for (let asked = 0; asked <= MAX_REDIRECTS; asked++) {
    const reply = await ask(address, from);
    // An error that comes while nobody reads is met by whoever reads next.
    reply.on('error', () => {});
    const status = reply.statusCode ?? 0;
    const { location } = reply.headers;
    if (status >= 300 && status < 400 && location) {
      const next = attempt(() => new URL(location, address));
      // What was asked for securely is not taken from an open line.
      if (!next || (next.protocol !== 'https:' && next.protocol !== address.protocol)) refuse(status);
      address = next;
    } else if (from > 0 && (status === 206 || status === 416) && !goesOn(reply, file, from)) {
      from = 0;
    } else {
      if (status === 200 && from > 0) fail(CANNOT_RESUME);
      if (status === 200 || status === 206 || (status === 416 && from > 0)) return { reply, from };
      refuse(status);
    }
    reply.destroy();
  }
  return fail('重定向过多(>5次)');
}

function refuse(status: number): never {
  fail(`服务端返回 HTTP ${status}`, status);
}

// "bytes 5-9/10", or "bytes */10" from a server that has nothing more to give.
const rangeOf = ({ headers }: IncomingMessage) =>
  /(\d+|\*)(?:-\d+)?\/(\d+)$/.exec(headers['content-range'] ?? '');

/** 0 when the server doesn't tell. */
const totalOf = (reply: IncomingMessage): number =>
  reply.statusCode === 200 ? Number(reply.headers['content-length']) || 0 : Number(rangeOf(reply)?.[2]) || 0;

/** Whether the reply goes on exactly where the file ends, and both are parts of a file of the same size. */
function goesOn(reply: IncomingMessage, file: string, from: number): boolean {
  const total = totalOf(reply);
  if (reply.statusCode === 416) return total === from;
  const start = rangeOf(reply)?.[1];
  const expected = recordedTotal(file);
  return (start === undefined || Number(start) === from) && (!expected || !total || total === expected);
}

const whyNotWritten = (error: NodeJS.ErrnoException) =>
  error.code === 'ENOSPC' ? DISK_FULL : messageOf(error);

/** Windows shortens no file that is open for adding only. */
async function openAt(file: string, end: number): Promise<FileHandle> {
  if (end > 0) await truncate(file, end);
  return open(file, end > 0 ? 'a' : 'w');
}

const flush = (target: FileHandle) =>
  target
    .sync()
    .catch(onFailedFlush)
    .catch(() => fail('磁盘写入失败'));

async function receive(reply: IncomingMessage, target: FileHandle, onReceived: (bytes: number) => void) {
  let received = 0;
  let flushed = 0;
  for await (const piece of reply as AsyncIterable<Buffer>) {
    await target.appendFile(piece).catch(error => fail(`写入失败: ${whyNotWritten(error)}`));
    received += piece.length;
    if (received - flushed >= FLUSHED_AT) {
      await flush(target);
      flushed = received;
    }
    onReceived(received);
  }
}
