// Linux only: there the model runner's port is free in a network of the test's own.
import { createHash, randomBytes } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ModelProgress } from '../../../../app/channels/engines';
import { createModelShared } from '../../../../app/modules/main/engines/model-shared';
import { uninstallOllamaModel } from '../../../../app/modules/main/engines/ollama-program';
import { setupLibrary } from '../../../../app/modules/main/ipc/models/model-library';
import { preparedAnswers } from '../../../../standin/electron/dialog';
import { channels, request, requestWithProgress } from '../../../channels';
import { serveFiles } from '../../../file-server';
import { enterOwnNetwork } from '../../../own-network';
import { putPrograms } from '../../../programs';

const dist = createRequire(join(import.meta.dirname, '..', '..', '..', '..', 'dist', 'app', 'main.js'));
const MEGABYTE = 1024 * 1024;
const gguf = Buffer.concat([Buffer.from('GGUF'), randomBytes(3 * MEGABYTE)]);
const digest = `sha256:${createHash('sha256').update(gguf).digest('hex')}`;

const hasNetwork = enterOwnNetwork();
const server = await serveFiles({});
const shared = createModelShared({ channels, writeLog() {} } as never);
setupLibrary(shared);

/** The model runner: its models, what it was asked, and the answers that a test gives it. */
const runner = {
  asked: [] as string[],
  blobs: new Set<string>(),
  answers: {} as Record<string, (reply: ServerResponse) => void>,
};

async function answer(question: IncomingMessage, reply: ServerResponse): Promise<void> {
  const hash = createHash('sha256');
  const pieces: Buffer[] = [];
  for await (const piece of question) {
    hash.update(piece);
    if (pieces.length === 0) pieces.push(piece);
  }
  const path = question.url!;
  const [, blob] = path.split('/api/blobs/');
  const text = blob ? '' : pieces.join('');
  runner.asked.push(`${question.method} ${blob ? 'blob' : `${path} ${text}`}`.trim());
  if (runner.answers[path]) runner.answers[path](reply);
  else if (/"model":"[^a-z\d]/i.test(text)) reply.writeHead(400).end('{"error":"invalid model name"}');
  else if (!blob) reply.end('{"status":"success"}\n');
  else if (question.method === 'HEAD') reply.writeHead(runner.blobs.has(blob) ? 200 : 404).end();
  else {
    const isRight = blob === `sha256:${hash.digest('hex')}`;
    if (isRight) runner.blobs.add(blob);
    reply.writeHead(isRight ? 201 : 400).end();
  }
}

const ollama = createServer(answer);
if (hasNetwork) ollama.listen(11434, '127.0.0.1');
afterAll(() => {
  ollama.closeAllConnections();
  ollama.close();
  server.close();
});

let home: string;
const models = () => join(home, 'models');
const settingsFile = () => join(home, 'VQR', 'local-models.json');

/** As a page that is told of the progress. */
const ask: typeof request = (channel, ...args) => requestWithProgress(channel, ...args).reply;

function write(path: string, content: Buffer | string): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  return path;
}

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'library-'));
  vi.stubEnv('APPDATA', home);
  for (const name of ['HTTPS_PROXY', 'https_proxy', 'HTTP_PROXY', 'http_proxy']) vi.stubEnv(name, '');
  write(settingsFile(), JSON.stringify({ ollamaModelsDir: models(), comfyuiModelsDir: models(), kept: 1 }));
  server.requests.length = 0;
  runner.asked.length = 0;
  runner.blobs.clear();
  runner.answers = {};
  server.files['a.gguf'] = gguf;
  vi.spyOn(dist('./common/sleep.js'), 'sleep').mockResolvedValue(undefined);
  // It gives up after five minutes without a word, and a large model may take longer.
  vi.stubGlobal('fetch', () => Promise.reject(new Error('terminated')));
});

describe.runIf(hasNetwork)('models of the model runner', () => {
  it('are fetched, handed to the runner and removed from the way', async () => {
    server.files['a.gguf'] = [{ body: gguf, cutAt: 2 * MEGABYTE }, gguf];
    const { reply, lines } = requestWithProgress(
      'ollama-pull',
      `${server.url}/x/a.gguf?download=true`,
      'a:1',
    );
    expect(await reply).toEqual({ success: true, model: 'a:1' });
    expect(runner.asked).toEqual([
      'HEAD blob',
      'POST blob',
      `POST /api/create {"model":"a:1","files":{"a.gguf":"${digest}"}}`,
    ]);
    expect(readdirSync(models())).toEqual([]);
    const progress = lines as unknown as ModelProgress[];
    expect(progress.at(-1)).toMatchObject({ model: 'a:1', phase: 'import', percent: 100 });
    expect(new Set(progress.map(({ phase }) => phase))).toEqual(new Set(['download', 'import']));
  });

  it('are offered again when their download breaks off, but not when it is cancelled', async () => {
    const url = `${server.url}/a.gguf`;
    server.files['a.gguf'] = { body: gguf, cutAt: 2 * MEGABYTE };
    expect(await ask('ollama-pull', url)).toMatchObject({ success: false });
    const downloaded = statSync(join(models(), 'a.gguf')).size;
    expect(await request('scan-pending-downloads')).toEqual({
      a: {
        downloaded,
        total: gguf.length,
        percent: Math.round((downloaded / gguf.length) * 100),
        ggufUrl: url,
      },
    });

    server.files['a.gguf'] = { body: gguf, stallsAt: 2.5 * MEGABYTE };
    server.requests.length = 0;
    const running = ask('ollama-pull', url, 'a');
    await vi.waitFor(() => expect(server.requests).toHaveLength(1));
    await request('cancel-model-download', 'a');
    expect(await running).toEqual({ success: false, error: '用户取消' });
    expect(await request('scan-pending-downloads')).toEqual({});
    expect(existsSync(join(models(), 'a.gguf'))).toBe(true);
  });

  it('are kept for the next try when the runner fails, but not when they are no models', async () => {
    runner.answers['/api/create'] = reply => reply.writeHead(400).end('{"error":"invalid model name"}');
    const url = `${server.url}/a.gguf`;
    expect(await ask('ollama-pull', url, 'Ä')).toEqual({ success: false, error: 'invalid model name' });
    expect(await request('scan-pending-downloads')).toMatchObject({ Ä: { percent: 100 } });
    runner.answers = {};
    expect(await ask('ollama-pull', url, 'a')).toMatchObject({ success: true });
    expect(server.requests).toHaveLength(1);

    server.files['page.gguf'] = Buffer.from('<html>');
    expect(await ask('ollama-pull', `${server.url}/page.gguf`)).toEqual({
      success: false,
      error: '「page.gguf」不是 GGUF 模型文件',
    });
    expect(readdirSync(models())).toEqual([]);
  });

  it('never take the place of a file that the user has put there', async () => {
    const own = write(join(models(), 'a.gguf'), gguf.subarray(0, 2 * MEGABYTE));
    expect(await ask('ollama-pull', `${server.url}/a.gguf`)).toEqual({ success: true, model: 'a' });
    expect(readdirSync(models())).toEqual(['a.gguf']);
    expect(statSync(own).size).toBe(2 * MEGABYTE);
  });

  it.each([
    ['My Model.GGUF', 'my-model'],
    ['通义千问-7b.gguf', '7b'],
    ['通义千问.gguf', 'model-b664cbba'],
  ])('are imported from %s, which stays as it is, as %s', async (name, model) => {
    const file = write(join(home, name), gguf);
    runner.blobs.add(digest);
    expect(await ask('ollama-import-local-gguf', file)).toEqual({ success: true, model });
    expect(runner.asked).not.toContain('POST blob');
    expect(readFileSync(file).equals(gguf)).toBe(true);
  });

  it('are pulled by name, and a cancellation ends that', async () => {
    runner.answers['/api/pull'] = reply => {
      reply.write('{"status":"pulling manifest"}\n{"digest":"a","total":100,');
      reply.write('"completed":25}\n');
    };
    const { reply, lines } = requestWithProgress('ollama-pull', '', 'qwen3:8b');
    await vi.waitFor(() => expect(lines).toMatchObject([{ model: 'qwen3:8b', percent: 25 }]));
    await request('cancel-model-download', 'qwen3:8b');
    expect(await reply).toEqual({ success: false, error: '用户取消' });

    runner.answers['/api/pull'] = reply => reply.end('{"status":"x"}\n{"error":"no such model"}');
    expect(await ask('ollama-pull', 'gone')).toEqual({ success: false, error: 'no such model' });
    runner.answers['/api/pull'] = reply => reply.end('{"digest":"a","total":100,"completed":25}\n');
    expect(await ask('ollama-pull', 'half')).toMatchObject({ success: false });
  });

  it('are listed, unloaded and deleted by name only', async () => {
    runner.answers['/api/ps'] = reply => reply.end('{"models":[{"name":"a"}]}');
    expect(await request('ollama-ps')).toEqual({ success: true, models: [{ name: 'a' }] });
    expect(await request('ollama-stop', 'a')).toEqual({ success: true });
    expect(await request('ollama-delete', 'a')).toEqual({ success: true });
    expect(await request('ollama-delete', ' ')).toEqual({ success: false, error: '未指定模型' });
    expect(runner.asked).toEqual([
      'GET /api/ps',
      'POST /api/generate {"model":"a","keep_alive":0}',
      'DELETE /api/delete {"model":"a"}',
    ]);
    runner.answers['/api/tags'] = reply => reply.end('{"models":[{"name":"a"},{"name":"b:7b"}]}');
    expect(await uninstallOllamaModel(shared, '')).toMatchObject({ success: true });
    expect(runner.asked.slice(-2)).toEqual([
      'DELETE /api/delete {"model":"a"}',
      'DELETE /api/delete {"model":"b:7b"}',
    ]);
    // The command may start the server, which must answer the pages, too.
    putPrograms({ ollama: 'echo "$* $OLLAMA_ORIGINS"' });
    expect(await uninstallOllamaModel(shared, 'a')).toMatchObject({ success: true, output: 'rm a *' });
    putPrograms({ ollama: "printf 'NAME\\na  1  2 GB  now\\n'" });
    expect(await request('ollama-list')).toEqual({
      success: true,
      models: [{ name: 'a', size: '2 GB', modified: 'now', installed: true }],
    });
  });
});

describe('model files of the workflow engine', () => {
  it('have their own name only when they are whole', async () => {
    server.files['m.safetensors'] = { body: gguf, stallsAt: 2 * MEGABYTE };
    const url = `${server.url}/m.safetensors`;
    const { reply, lines } = requestWithProgress('download-comfyui-model', url, '', '', 'vae');
    const path = join(models(), 'vae', 'm.safetensors');
    await vi.waitFor(() => {
      expect(statSync(`${path}.part`).size).toBe(2 * MEGABYTE);
      expect(lines).not.toEqual([]);
    });
    expect(await ask('download-comfyui-model', url, '', '', 'vae')).toEqual({
      success: false,
      error: '「m.safetensors」正在处理中，请稍候',
    });
    expect(await request('check-comfyui-model-files', ['m.safetensors'])).toMatchObject({
      files: { 'm.safetensors': false },
    });
    await request('cancel-model-download', 'm.safetensors');
    expect(await reply).toEqual({ success: false, error: '用户取消' });

    server.files['m.safetensors'] = gguf;
    expect(await ask('download-comfyui-model', url, '', models(), 'vae')).toEqual({
      success: true,
      path,
    });
    expect(server.requests.at(-1)).toContain(' from ');
    expect(readFileSync(path).equals(gguf)).toBe(true);
    expect(readdirSync(dirname(path))).toEqual(['m.safetensors', 'm.safetensors.meta']);
    expect(await request('check-comfyui-model-files', ['vae\\M.safetensors', 'safetensors'])).toEqual({
      success: true,
      files: { 'vae\\M.safetensors': true, safetensors: false },
    });
    expect(await request('delete-comfyui-file', 'm.safetensors', 'vae')).toEqual({ success: true });
    expect(readdirSync(dirname(path))).toEqual([]);
  });

  it('are not taken for another model of the same name', async () => {
    server.files['one/model.safetensors'] = gguf;
    server.files['two/model.safetensors'] = Buffer.from('another');
    const fetchFrom = (maker: string) =>
      ask('download-comfyui-model', `${server.url}/${maker}/model.safetensors`);
    const path = join(models(), 'checkpoints', 'model.safetensors');
    expect(await fetchFrom('one')).toEqual({ success: true, path });
    expect(await fetchFrom('one')).toEqual({ success: true, path, skipped: true });
    expect(await fetchFrom('two')).toEqual({
      success: false,
      error: expect.stringContaining('已有同名文件'),
    });
    expect(readFileSync(path).equals(gguf)).toBe(true);

    await request('delete-comfyui-file', 'model.safetensors', '');
    expect(await fetchFrom('two')).toEqual({ success: true, path });
    // The user's own file.
    rmSync(`${path}.meta`);
    expect(await fetchFrom('one')).toEqual({ success: true, path, skipped: true });
  });

  it('are no pages that ask for a login', async () => {
    server.files['m.safetensors'] = Buffer.from('\n<!DOCTYPE html><title>Log in</title>');
    expect(await ask('download-comfyui-model', `${server.url}/m.safetensors`)).toEqual({
      success: false,
      error: expect.stringContaining('需要先登录'),
    });
    expect(readdirSync(join(models(), 'checkpoints'))).toEqual([]);
  });

  it('never lie or go outside the models folders', async () => {
    const outside = write(join(home, 'outside'), 'x');
    const url = `${server.url}/a.gguf`;
    const replies = await Promise.all([
      ask('download-comfyui-model', url, '../../outside'),
      ask('download-comfyui-model', url, 'a', home),
      ask('download-comfyui-model', url, 'a', '', '../..'),
      ask('download-comfyui-model', url, 'a:b'),
      ask('comfyui-import-model', outside, '..'),
      request('delete-comfyui-file', '../../outside'),
      request('delete-comfyui-file', 'outside', '..'),
      request('delete-comfyui-file', ''),
    ]);
    expect(replies.map(({ success }) => success)).toEqual(replies.map(() => false));
    expect(readdirSync(home).sort()).toEqual(['VQR', 'outside']);
  });

  it('are copied from the user’s own, and never over each other', async () => {
    const source = write(join(home, 'own.safetensors'), 'mine');
    const path = join(models(), 'checkpoints', 'own.safetensors');
    expect(await ask('comfyui-import-model', source, '')).toEqual({ success: true, path });
    writeFileSync(source, 'another');
    expect(await ask('comfyui-import-model', source, '')).toMatchObject({ success: false });
    expect([readFileSync(path, 'utf8'), readFileSync(source, 'utf8')]).toEqual(['mine', 'another']);
  });
});

describe('the settings', () => {
  it('keep what a change does not name, and survive damage', async () => {
    const own = join(home, 'VQR', 'ComfyUI', 'ComfyUI', 'models');
    expect(await request('save-local-models-config', { models: ['m'] })).toEqual({ success: true });
    expect(await request('set-comfyui-models-dir', '')).toEqual({ success: true, dir: own });
    expect(await request('set-ollama-models-dir', 'not/whole')).toMatchObject({ success: false });
    expect(await request('get-local-models-config')).toEqual({
      ollamaModelsDir: models(),
      comfyuiModelsDir: '',
      kept: 1,
      models: ['m'],
      presets: {},
    });

    writeFileSync(settingsFile(), '{"kept"');
    expect(await request('get-local-models-config')).toEqual({ models: [], presets: {} });
    expect(await request('set-ollama-models-dir', join(home, 'new'))).toMatchObject({ success: true });
    expect(existsSync(join(home, 'new'))).toBe(true);
    const [damaged] = readdirSync(dirname(settingsFile())).filter(name => name.includes('.broken-'));
    expect(readFileSync(join(dirname(settingsFile()), damaged!), 'utf8')).toBe('{"kept"');
  });

  it('let the user choose a file or a folder', async () => {
    preparedAnswers.showOpenDialog = [
      { filePaths: ['/m/a.gguf'] },
      { filePaths: ['/m'] },
      { canceled: true },
    ];
    expect(await request('select-model-file')).toEqual({
      canceled: false,
      path: '/m/a.gguf',
      name: 'a.gguf',
    });
    expect(await request('select-model-dir')).toEqual({ canceled: false, path: '/m' });
    expect(await request('select-model-dir')).toEqual({ canceled: true });
  });
});
