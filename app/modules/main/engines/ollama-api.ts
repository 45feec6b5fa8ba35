// Talks with the model runner's server.
import { type IncomingMessage, request } from 'node:http';
import { pipeline, Readable } from 'node:stream';
import { OLLAMA_PORT } from './local-api';

const ADDRESS = `http://127.0.0.1:${OLLAMA_PORT}`;

/** Members of the server's records, as far as the program reads them. */
export interface OllamaRecord {
  error?: string;
  status?: string;
  models?: Record<string, unknown>[];
  /** Of a file that it fetches. */
  digest?: string;
  total?: number;
  completed?: number;
}

export interface Question {
  method?: 'GET' | 'POST' | 'DELETE' | 'HEAD';
  body?: string | AsyncIterable<Buffer>;
  signal?: AbortSignal;
}

/** Fails when nobody answers, whatever the answer is. The server may work on a large model for long without a word. */
export const callOllama = (path: string, { method = 'POST', body, signal }: Question) =>
  new Promise<IncomingMessage>((resolve, reject) => {
    // Without it, the body of a deletion would have no end.
    const headers = body === undefined ? {} : { 'Transfer-Encoding': 'chunked' };
    const question = request(ADDRESS + path, { method, headers, signal, agent: false }, resolve);
    question.on('error', error =>
      reject(signal?.aborted ? error : new Error('Ollama 没有响应，请先启动 Ollama', { cause: error })),
    );
    // What fails here fails the question, too, unless its answer is already there.
    if (typeof body === 'object') pipeline(Readable.from(body), question, () => {});
    else question.end(body);
  });

export const isRefusal = ({ statusCode = 0 }: IncomingMessage) => statusCode >= 300;

/** Hands out what the server says, one record a line, while it works. Fails with the server's own error. */
export async function* askOllama(
  path: string,
  question: object | undefined,
  { method, signal }: Omit<Question, 'body'> = {},
): AsyncGenerator<OllamaRecord> {
  const reply = await callOllama(path, { method, signal, body: question && JSON.stringify(question) });
  let open = '';
  for await (const piece of reply.setEncoding('utf8')) {
    const lines = (open + piece).split('\n');
    open = lines.pop() ?? '';
    for (const line of lines) if (line.trim()) yield read(line);
  }
  if (open.trim()) yield read(open);
  if (isRefusal(reply)) throw new Error(`Ollama: HTTP ${reply.statusCode}`);
}

function read(line: string): OllamaRecord {
  const record = JSON.parse(line) as OllamaRecord;
  if (record.error) throw new Error(record.error);
  return record;
}

/** For questions with one answer, and for those whose only answer is that it has worked. */
export async function answerOf(...question: Parameters<typeof askOllama>): Promise<OllamaRecord> {
  let last: OllamaRecord = {};
  for await (const record of askOllama(...question)) last = record;
  return last;
}

/** The last word of long work: without it, the server has given up on the way. */
export function requireSuccess({ status }: OllamaRecord): void {
  if (status !== 'success') throw new Error('Ollama 没有完成这项操作，请重试');
}
