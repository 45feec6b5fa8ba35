import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, it, vi } from 'vitest';
import { CACHE_TTL_MS, cacheFile, map } from '../../../../app/modules/main/brain/brain-files-ipc';
import { kitRoots } from '../../../../app/modules/main/brain/kit';
import { makeProject } from '../../../project';

const { base } = kitRoots;
afterAll(() => vi.useRealTimers());

let { root, write } = makeProject();
beforeEach(() => {
  ({ root, write } = makeProject());
  writeFileSync(join(root, 'a.js'), "require('./b');");
  write('b.js');
  kitRoots.base = base;
  rmSync(cacheFile(), { force: true });
});

it('scans beside the main process, and keeps the map while the project is as it was', async () => {
  const graph = {
    nodes: [{ id: 'a.js' }, { id: 'b.js' }],
    links: [{ source: 'a.js', target: 'b.js', kind: 'require' }],
  };
  expect(await map(root)).toMatchObject({ ok: true, via: 'worker', graph });
  expect(await map(root)).toMatchObject({ ok: true, via: 'disk-cache', graph });
  write('c.js');
  expect(await map(root)).toMatchObject({ via: 'worker' });
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + CACHE_TTL_MS + 1000 });
  expect(await map(root)).toMatchObject({ via: 'worker' });
  expect(await map(makeProject().root)).toMatchObject({ via: 'worker', graph: { nodes: [] } });
  writeFileSync(cacheFile(), '{"graph":');
  expect(await map(root)).toMatchObject({ via: 'worker' });
  expect(JSON.parse(readFileSync(cacheFile(), 'utf8')).root).toBe(root);
});

it('scans by itself when the worker fails, and tells both reasons when that fails, too', async () => {
  vi.stubEnv('NODE_OPTIONS', '--require /no/such/module');
  expect(await map(root)).toMatchObject({
    ok: true,
    via: 'sync-fallback',
    degradedFrom: '子进程未返回结果（退出码 1）',
  });
  const kit = makeProject().root;
  kitRoots.base = kit;
  mkdirSync(join(kit, 'ai/server'), { recursive: true });
  writeFileSync(
    join(kit, 'ai/server/anomaly-scanner.js'),
    'exports.scanFileGraph = () => { throw Error("bad") }',
  );
  rmSync(cacheFile());
  expect(await map(root)).toEqual({ ok: false, error: '子进程未返回结果（退出码 1） / 降级也失败：bad' });
  vi.unstubAllEnvs();
  expect(await map(join(root, 'gone'))).toEqual({ ok: false, error: '目录不存在' });
});
