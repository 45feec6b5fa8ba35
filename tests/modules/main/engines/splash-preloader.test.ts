import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { readModelCatalog } from '../../../../app/modules/main/engines/model-catalog';
import { preloaded } from '../../../../app/modules/main/engines/preloaded-data';
import { preloadAllData } from '../../../../app/modules/main/engines/splash-preloader';
import { putPrograms } from '../../../programs';

const dist = createRequire(join(import.meta.dirname, '..', '..', '..', '..', 'dist', 'app', 'main.js'));
const MEGABYTE = 1024 * 1024;

const noBridge = { isReady: () => false, send: async () => expect.fail('asked') };
let root: string;

function write(name: string, content: unknown): void {
  writeFileSync(join(root, name), Buffer.isBuffer(content) ? content : JSON.stringify(content));
}

beforeEach(() => {
  const home = mkdtempSync(join(tmpdir(), 'preload-'));
  vi.stubEnv('APPDATA', home);
  vi.stubEnv('TMPDIR', home);
  vi.stubEnv('TEMP', home);
  root = join(home, 'VQR');
  mkdirSync(join(root, 'models'), { recursive: true });
  vi.spyOn(dist('./common/sleep.js'), 'sleep').mockResolvedValue(undefined);
});

afterEach(() => vi.unstubAllEnvs());

it('is whole when nothing can be had', async () => {
  vi.stubEnv('PATH', '');
  write('local-models.json', []);
  const data = await preloadAllData(noBridge, false, Promise.reject(new Error('no engine')));
  expect(data).toEqual({
    modelCatalog: [],
    gpu: null,
    ollamaModels: [],
    pendingDownloads: {},
    localModelConfig: { models: [], presets: {} },
    engineStatus: {
      ollama: { installed: false, apiRunning: false },
      comfyui: { installed: false, apiRunning: false },
    },
    envCheck: null,
  });
  expect(preloaded.data).toBe(data);
});

it('knows the graphics card and what the user has set', async () => {
  vi.stubEnv('PATH', '');
  write('local-models.json', { models: ['m'], presets: '', other: 1 });
  const send = vi.fn().mockResolvedValue({ gpu_name: 'RTX', vram_total_mb: 8188 });
  const data = await preloadAllData({ isReady: () => true, send }, true, Promise.resolve(true));
  expect(send).toHaveBeenCalledExactlyOnceWith('check_gpu_status', {}, 5000);
  expect(data).toMatchObject({
    gpu: { gpu_name: 'RTX', vram_used_mb: 0, vram_total_mb: 8188, utilization_pct: 0, driver_version: '' },
    localModelConfig: { models: ['m'], presets: {}, other: 1 },
    engineStatus: { ollama: { installed: true, apiRunning: true }, comfyui: { installed: true } },
  });
});

describe('the list of installed models', () => {
  const listWith = async (script: string) => {
    const programs = putPrograms({ ollama: `echo >>"\${0}.runs"; ${script}` });
    const { ollamaModels } = await preloadAllData(noBridge, true, Promise.resolve(false));
    const runs = dist('node:fs').readFileSync(join(programs, 'ollama.runs'), 'utf8').length;
    return { ollamaModels, runs };
  };

  it('is waited for while the server reads its models', async () => {
    write('local-models.json', { ollamaModelsDir: join(root, 'models') });
    const { ollamaModels, runs } = await listWith(`
      case $(wc -l <"$0.runs") in
        1) exit 1 ;;
        2) echo NAME ;;
        *) printf '%s\\n' NAME "a:1   id   4.7 GB   2 days ago" '' "$OLLAMA_MODELS $OLLAMA_ORIGINS" ;;
      esac`);
    expect(runs).toBe(3);
    expect(ollamaModels).toEqual([
      { name: 'a:1', size: '4.7 GB', modified: '2 days ago', installed: true },
      { name: `${join(root, 'models')} *`, size: '', modified: '', installed: true },
    ]);
  });

  it.each([
    ['stays empty', 'echo NAME', 9],
    ['can’t be had', 'exit 1', 25],
  ])('is given up when it %s', async (_name, script, expected) => {
    expect(await listWith(script)).toEqual({ ollamaModels: [], runs: expected });
  });
});

it('finds the downloads that broke off, and clears records that fit nothing', async () => {
  vi.stubEnv('PATH', '');
  write('local-models.json', { ollamaModelsDir: join(root, 'models') });
  const part = (name: string, size: number, record: unknown) => {
    write(`models/${name}`, Buffer.alloc(size));
    write(`models/${name}.state.json`, record);
  };
  part('a.gguf', 2 * MEGABYTE, {
    ollamaTag: 'a',
    total: 8 * MEGABYTE,
    downloaded: 3 * MEGABYTE,
    ggufUrl: 'u',
  });
  part('b.gguf', 2 * MEGABYTE, { ollamaTag: 'b', total: MEGABYTE, downloaded: 3 * MEGABYTE + 1 });
  part('c.gguf', 10, { total: 100, downloaded: 10 });
  part('d.gguf', 10, null);
  write('models/gone.gguf.state.json', { ollamaTag: 'gone', total: 5 });
  write('pending-legacy-pulls.json', {
    x: { ollamaTag: 'a', percent: 9 },
    y: { ollamaTag: 'old', percent: 7 },
    z: null,
  });

  const { pendingDownloads } = await preloadAllData(noBridge, false, Promise.resolve(false));
  expect(pendingDownloads).toEqual({
    a: { downloaded: 2 * MEGABYTE, total: 8 * MEGABYTE, percent: 25, ggufUrl: 'u' },
    b: { downloaded: 2 * MEGABYTE, total: MEGABYTE, percent: 99, ggufUrl: '' },
    'c.gguf': { downloaded: 10, total: 100, percent: 10, ggufUrl: '' },
    old: { downloaded: 0, total: 0, percent: 7, ggufUrl: '' },
  });
  const left = ['a', 'b', 'c', 'd', 'gone'].filter(name =>
    existsSync(join(root, 'models', `${name}.gguf.state.json`)),
  );
  expect(left).toEqual(['a', 'd']);
  expect(existsSync(join(root, 'pending-legacy-pulls.json'))).toBe(false);
});

it('reads the catalogue of active models in its order', () => {
  const file = join(root, 'platform.db');
  expect(readModelCatalog(file)).toBeUndefined();
  const { Database } = dist('node-sqlite3-wasm');
  const database = new Database(file);
  const columns =
    'id, name, engine, release_date, min_vram, download_size_mb, description, download_url, sort_order, ollama_tag, model_type, base_model, companion_files, architecture, cpu_only';
  database.exec(`CREATE TABLE model_catalog (${columns}, status, created_at, secret)`);
  for (const [id, order, status, created] of [
    [1, 2, 'active', 1],
    [2, 1, 'hidden', 1],
    [3, 1, 'active', 1],
    [4, 1, 'active', 2],
  ]) {
    database.run('INSERT INTO model_catalog (id, sort_order, status, created_at) VALUES (?, ?, ?, ?)', [
      id,
      order,
      status,
      created,
    ]);
  }
  database.close();
  const models = readModelCatalog(file)!;
  expect(models.map(({ id }) => id)).toEqual([4, 3, 1]);
  expect(Object.keys(models[0]!)).toEqual(columns.split(', '));

  writeFileSync(file, 'damaged');
  expect(() => readModelCatalog(file)).toThrow();
});
