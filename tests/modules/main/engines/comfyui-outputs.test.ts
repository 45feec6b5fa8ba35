import { mkdirSync, mkdtempSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { afterAll, beforeEach, expect, it, vi } from 'vitest';
import { createModelShared } from '../../../../app/modules/main/engines/model-shared';
import { register } from '../../../../app/modules/main/ipc/models/model-comfyui/output';
import { openedElsewhere } from '../../../../standin/electron/desktop';
import { channels, request } from '../../../channels';
import { serveFiles } from '../../../file-server';

register(createModelShared({ channels, writeLog() {} } as never));
const server = await serveFiles({ view: Buffer.from('made') });
afterAll(() => server.close());

let home: string;
let outputs: string;

function write(...names: string[]): string {
  const path = resolve(home, ...names);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, names.at(-1)!);
  return path;
}

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'outputs-'));
  vi.stubEnv('APPDATA', home);
  outputs = join(home, 'VQR', 'ComfyUI', 'ComfyUI', 'output');
  openedElsewhere.length = 0;
});

const useModels = () =>
  writeFileSync(
    join(home, 'VQR', 'local-models.json'),
    JSON.stringify({ comfyuiModelsDir: join(home, 'models') }),
  );

it('lists the newest outputs of the kinds asked for', async () => {
  expect(await request('get-comfyui-output-dir')).toEqual({ success: true, dir: outputs });
  expect(await request('list-comfy-outputs', {})).toEqual({ success: false, dir: outputs, files: [] });

  for (let second = 1; second <= 12; second++) utimesSync(write(outputs, `${second}.MP4`), second, second);
  write(outputs, 'folder', 'deep.mp4');
  write(outputs, 'picture.png');
  const list = async (opts: object) =>
    (await request('list-comfy-outputs', opts)).files.map(({ name }) => name.split('.')[0]);
  expect(await list({ sinceMs: 'never', ext: [] })).toEqual([
    '12',
    '11',
    '10',
    '9',
    '8',
    '7',
    '6',
    '5',
    '4',
    '3',
  ]);
  expect(await list({ sinceMs: 11_000 })).toEqual(['12', '11']);
  expect(await list({ ext: ['PNG'] })).toEqual(['picture']);
});

it('finds LoRA files below their own folder only', async () => {
  expect(await request('list-comfy-loras', 'flux')).toEqual([]);
  expect(await request('open-lora-folder', 'flux')).toEqual({ success: false, error: '未配置模型目录' });
  write('models', 'loras', 'flux', 'a.safetensors');
  write('models', 'loras', 'flux', 'sub', 'b.SAFETENSORS');
  write('models', 'loras', 'flux', 'c.ckpt');
  write('models', 'vae', 'd.safetensors');
  write('VQR', 'x');
  useModels();
  expect(await request('list-comfy-loras', 'flux')).toEqual([
    { name: 'a.safetensors', base: 'a.safetensors' },
    { name: 'sub/b.SAFETENSORS', base: 'b.SAFETENSORS' },
  ]);
  expect(await request('list-comfy-loras', '../vae')).toEqual([]);
  expect(await request('open-lora-folder', '../new')).toMatchObject({ success: false });
  expect(await request('open-lora-folder', 'new')).toEqual({ success: true });
  expect(readdirSync(join(home, 'models')).sort()).toEqual(['loras', 'vae']);
  expect(openedElsewhere).toEqual([{ by: 'openPath', target: join(home, 'models', 'loras', 'new') }]);
});

it('shows a file or opens a folder, and runs nothing', async () => {
  expect(await request('open-comfyui-output', { dir: ' ' })).toEqual({
    success: false,
    error: `未找到输出目录：${outputs}`,
  });
  const program = write('setup.exe');
  const video = write(outputs, 'sub', 'a.mp4');
  for (const opts of [
    { dir: program },
    { subfolder: 'sub', filename: 'a.mp4' },
    { dir: home, filename: 'gone' },
  ]) {
    expect(await request('open-comfyui-output', opts)).toEqual({ success: true });
  }
  expect(openedElsewhere).toEqual([
    { by: 'openPath', target: outputs },
    { by: 'showItemInFolder', target: video },
    { by: 'openPath', target: home },
  ]);
});

it('saves what the engine serves under a plain name', async () => {
  vi.stubEnv('HOME', home);
  vi.stubEnv('USERPROFILE', home);
  const url = `${server.url}/view`;
  const folder = join(home, 'new', 'folder');
  expect(await request('save-comfyui-image', `${url}?filename=x.WEBM`, '图片 1/2', folder)).toEqual({
    success: true,
    path: join(folder, '图片_1_2.webm'),
  });
  expect(readFileSync(join(folder, '图片_1_2.webm'), 'utf8')).toBe('made');
  expect(await request('save-comfyui-image', url)).toEqual({
    success: true,
    path: join(home, 'Downloads', 'vqr-generated.png'),
  });
  expect(await request('save-comfyui-image', `${server.url}/gone`, 'a', folder)).toEqual({
    success: false,
    error: 'HTTP 404',
  });
});
