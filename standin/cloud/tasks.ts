// The assistant ball's conversations with an agent that knows a few orders: it has the desktop run a tool, waits for
// the result, and writes its answer bit by bit.
import type { ServerResponse } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import type { StepResult, ToolStep } from '../../app/common/tool-types';
import type { Answer, ReceivedRequest } from './calls';

interface Message {
  role: 'user' | 'assistant' | 'tool';
  content: string;
  params?: Record<string, unknown>;
  /** Of a tool. */
  success?: boolean;
}

interface Task {
  session_id: string;
  messages: Message[];
  last_at: string;
}

type Order = Pick<ToolStep, 'type'> & { params: Record<string, unknown> };

const ORDERS: [RegExp, (...parts: string[]) => Order][] = [
  [/^运行\s*(.+)$/s, command => ({ type: 'pwsh', params: { command } })],
  [/^写入\s*(\S+)\s+(.+)$/s, (file_path, content) => ({ type: 'write', params: { file_path, content } })],
];

const INTRODUCTION = `我是开发用的云端，只听得懂几句话：

- \`运行 echo 你好\`：在你的电脑上运行命令
- \`写入 D:\\问候.txt 你好\`：写一个文件，动手前会问你

其他的话，我只会**这样回答**。`;

const PIECE_LENGTH = 4;
const PIECE_MS = 12;

const tasks = new Map<string, Task>();
/** By the id of the tool run: goes on with the results that the desktop reports. */
const waiting = new Map<string, (results: StepResult[]) => void>();
const cancelled = new Map<string, AbortController>();

function orderIn(text: string): Order | undefined {
  for (const [pattern, order] of ORDERS) {
    const parts = pattern.exec(text.trim());
    if (parts) return order(...parts.slice(1));
  }
  return undefined;
}

function wordOn({ success, stdout, error, summary }: StepResult): string {
  if (success === false) {
    const reason = (error as { message?: string } | null)?.message ?? error ?? summary;
    return `没有成功：${String(reason)}`;
  }
  return stdout ? `好了，它输出了：\n\n\`\`\`\n${String(stdout).trimEnd()}\n\`\`\`` : '好了，已经完成。';
}

/** `/api/desktop/ball-sessions`, with or without an id, and `/api/desktop/cancel-task`. */
export function answerTaskCall({ method, path, body }: ReceivedRequest): Answer | undefined {
  if (path === '/api/desktop/cancel-task') {
    cancelled.get((body as { session_id: string }).session_id)?.abort();
    return [200, { ok: true }];
  }
  const [, id] = /^\/api\/desktop\/ball-sessions(?:\/(.+))?$/.exec(path) ?? [];
  if (id && method === 'DELETE') return [200, { ok: tasks.delete(id) }];
  if (id) return [200, { messages: tasks.get(id)?.messages ?? [] }];
  if (!path.endsWith('/ball-sessions')) return undefined;
  const sessions = [...tasks.values()].reverse().map(({ session_id, last_at, messages }) => ({
    session_id,
    last_at,
    preview: messages[0]?.content,
  }));
  return [200, { sessions }];
}

export function takeResults(report: unknown): void {
  const { execute_id = '', tool_results = [] } = (report ?? {}) as {
    execute_id?: string;
    tool_results?: { raw: StepResult }[];
  };
  waiting.get(execute_id)?.(tool_results.map(({ raw }) => raw));
}

/** Answers a question: one event a line, as long as somebody listens. */
export async function streamTask(question: unknown, response: ServerResponse): Promise<void> {
  const { session_id, text, workdir } = question as Record<'session_id' | 'text' | 'workdir', string>;
  const task: Task = tasks.get(session_id) ?? { session_id, messages: [], last_at: '' };
  // The latest one is the last.
  tasks.delete(session_id);
  tasks.set(session_id, task);
  task.last_at = new Date().toLocaleString('zh-CN');
  task.messages.push({ role: 'user', content: text });

  const stop = new AbortController();
  cancelled.set(session_id, stop);
  response.once('close', () => stop.abort());
  const send = (event: object) => response.write(`${JSON.stringify(event)}\n`);
  response.writeHead(200, { 'Content-Type': 'application/x-ndjson; charset=utf-8' });
  send({ type: 'session', id: `server_${session_id}` });

  const order = orderIn(text);
  if (workdir && order?.type === 'pwsh') order.params['workdir'] = workdir;
  let answer = INTRODUCTION;
  if (order) {
    const execute_id = `task_${Date.now().toString(36)}`;
    const results = await new Promise<StepResult[]>(resolve => {
      waiting.set(execute_id, resolve);
      stop.signal.addEventListener('abort', () => resolve([]));
      const step = { ...order, id: `${execute_id}_1`, description: order.type };
      send({ type: 'execute', execute_id, instructions: { steps: [step] } });
    });
    waiting.delete(execute_id);
    const success = results.length > 0 && results.every(result => result.success !== false);
    task.messages.push({ role: 'tool', content: order.type, params: order.params, success });
    answer = results.map(wordOn).join('\n\n');
  }
  for (let at = 0; at < answer.length && !stop.signal.aborted; at += PIECE_LENGTH) {
    send({ type: 'text', text: answer.slice(at, at + PIECE_LENGTH) });
    await sleep(PIECE_MS);
  }
  if (!stop.signal.aborted) task.messages.push({ role: 'assistant', content: answer });
  response.end();
}
