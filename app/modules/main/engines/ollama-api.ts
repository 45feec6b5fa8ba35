// Talks with the model runner's server.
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
  body?: RequestInit['body'];
  signal?: AbortSignal;
}

/** Fails when nobody answers, whatever the answer is. */
export async function callOllama(
  path: string,
  { method = 'POST', body, signal }: Question,
): Promise<Response> {
  try {
    return await fetch(ADDRESS + path, { method, body, signal, duplex: 'half' } as RequestInit);
  } catch (error) {
    if (signal?.aborted) throw error;
    throw new Error('Ollama 没有响应，请先启动 Ollama', { cause: error });
  }
}

/** Hands out what the server says, one record a line, while it works. Fails with the server's own error. */
export async function* askOllama(
  path: string,
  question: object | undefined,
  { method, signal }: Omit<Question, 'body'> = {},
): AsyncGenerator<OllamaRecord> {
  const reply = await callOllama(path, { method, signal, body: question && JSON.stringify(question) });
  let open = '';
  for await (const piece of reply.body?.pipeThrough(new TextDecoderStream()) ?? []) {
    const lines = (open + piece).split('\n');
    open = lines.pop() ?? '';
    for (const line of lines) if (line.trim()) yield read(line);
  }
  if (open.trim()) yield read(open);
  if (!reply.ok) throw new Error(`Ollama: HTTP ${reply.status}`);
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
