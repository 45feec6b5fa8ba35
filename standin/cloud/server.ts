// The development cloud service: a small stand-in for the service that the desktop talks to, for developers and tests.
import { createReadStream, existsSync, statSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join, sep } from 'node:path';
import type { Answer, ReceivedRequest } from './calls';
import { answerGroupCall } from './groups';
import { answerTaskCall, streamTask, takeResults } from './tasks';
import { openTerminal, printResults } from './terminal';

const SITE = join(__dirname, 'site');
/** The group chat's page ships with the program; here it is reachable like any other page. */
const GROUP_CHAT = join(__dirname, '..', '..', 'app', 'renderer', 'group-chat');
const GROUP_CHAT_FILES = new Map([
  ['/group-chat', join(GROUP_CHAT, 'index.html')],
  ['/group-chat.page.js', join(GROUP_CHAT, 'group-chat.page.js')],
  ['/mention-list.css', join(GROUP_CHAT, 'mention-list.css')],
]);
/** So do the slots of the workspace panel. */
const SLOTS = join(__dirname, '..', '..', 'app', 'renderer', 'workspace');
const JSON_TYPE = 'application/json; charset=utf-8';
const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.svg': 'image/svg+xml',
};
const USER = { id: 'developer', name: '开发者' };

/** The one login of this service. It opens nothing but this stand-in, and stays the same so that logins survive. */
const TOKEN = 'development-login';

export interface Cloud {
  url: string;
  /** The token that the service accepts. */
  token: string;
  /** What came in for the login and for the desktop, oldest first. */
  received: ReceivedRequest[];
  /** Path to HTTP status: such calls are recorded and then refused with that status. */
  refusals: Map<string, number>;
  close(): Promise<void>;
}

/** Calls that need no login. */
const OPEN_CALLS: Record<string, () => Answer> = {
  'POST /api/auth/login': () => [200, { token: TOKEN, user: USER }],
};

/** Calls with a valid token. Whatever the desktop reports is answered back. */
const CALLS: Record<string, (request: ReceivedRequest) => Answer> = {
  'GET /api/auth/me': () => [200, { user: USER }],
  'GET /api/desktop/tools': () => [200, { tools: [] }],
};

const isLoggedIn = ({ headers }: ReceivedRequest) => headers.authorization === `Bearer ${TOKEN}`;

function answerCall(request: ReceivedRequest): Answer {
  const name = `${request.method} ${request.path}`;
  const open = OPEN_CALLS[name];
  if (open) return open();
  if (!isLoggedIn(request)) return [401, { error: '登录已失效' }];
  const call = CALLS[name];
  if (call) return call(request);
  const own = answerGroupCall(request) ?? answerTaskCall(request);
  if (own) return own;
  if (request.path === '/api/desktop/execute-result') {
    takeResults(request.body);
    printResults(request.body);
  }
  if (request.method === 'POST' && request.path.startsWith('/api/desktop/')) {
    return [200, { ok: true, received: request.body }];
  }
  return [404, { error: '没有这个接口' }];
}

async function readBody(request: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  const text = Buffer.concat(chunks).toString('utf8');
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** The file behind an address: pages go without their extension, and page scripts are built as `<name>.page.js`. */
function findFile(path: string): string | undefined {
  if (GROUP_CHAT_FILES.has(path)) return GROUP_CHAT_FILES.get(path);
  const [, slot] = /^\/workspace\/(slot-[a-z]+\.js)$/.exec(path) ?? [];
  if (slot) return join(SLOTS, slot);
  const file = join(SITE, path);
  if (!file.startsWith(SITE + sep)) return undefined;
  return [file, `${file}.html`, file.replace(/\.js$/, '.page.js')].find(
    candidate => existsSync(candidate) && statSync(candidate).isFile(),
  );
}

function sendFile(path: string, response: ServerResponse): void {
  const file = findFile(path);
  // The local pages load a whole front end: what this small one doesn't have is empty.
  if (!file && /^\/public\/.*\.(css|js)$/.test(path)) {
    response.writeHead(200, { 'Content-Type': TYPES[extname(path)] }).end();
    return;
  }
  if (!file) {
    response.writeHead(404, { 'Content-Type': 'text/plain; charset=utf-8' }).end('没有这个页面');
    return;
  }
  response.writeHead(200, {
    'Content-Type': TYPES[extname(file)] ?? 'application/octet-stream',
    'Cache-Control': 'no-store',
  });
  createReadStream(file).pipe(response);
}

/** Pages of the installed program come from files: to the browser they are strangers here. */
function allowOtherOrigins(response: ServerResponse): void {
  response.setHeader('Access-Control-Allow-Origin', '*');
  response.setHeader('Access-Control-Allow-Methods', 'GET, POST, PUT, DELETE');
  response.setHeader('Access-Control-Allow-Headers', 'authorization, content-type, x-desktop-client');
}

/** Port 0 lets the system choose, as tests do. */
export async function startCloud({ port = 0 } = {}): Promise<Cloud> {
  const received: ReceivedRequest[] = [];
  const refusals = new Map<string, number>();

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    allowOtherOrigins(response);
    if (request.method === 'OPTIONS') {
      response.writeHead(204).end();
      return;
    }
    const path = decodeURIComponent(new URL(request.url ?? '/', 'http://localhost').pathname);
    if (!path.startsWith('/api/')) {
      sendFile(path === '/' ? '/chat' : path, response);
      return;
    }
    const call = {
      method: request.method ?? 'GET',
      path,
      headers: request.headers,
      body: await readBody(request),
    };
    if (!path.startsWith('/api/groups')) received.push(call);
    if (path === '/api/desktop/terminal-stream') return openTerminal(request, response);
    const refusal = refusals.get(path);
    if (path === '/api/desktop/task-chat' && !refusal && isLoggedIn(call)) {
      return streamTask(call.body, response);
    }
    const [status, body] = refusal ? [refusal, { error: `状态 ${refusal}` }] : answerCall(call);
    response.writeHead(status, { 'Content-Type': JSON_TYPE }).end(JSON.stringify(body));
  }

  const server = createServer((request, response) => {
    answer(request, response).catch(() => response.destroy());
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  return {
    url: `http://localhost:${(server.address() as AddressInfo).port}`,
    token: TOKEN,
    received,
    refusals,
    close: () =>
      new Promise(resolve => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}
