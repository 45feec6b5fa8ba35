import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { kitRoots } from '../../../../app/modules/main/brain/kit';
import { register } from '../../../../app/modules/main/ipc/brain-memory';
import type { HandlerDeps } from '../../../../app/modules/main/ipc/deps';
import { channels, request } from '../../../channels';
import { makeProject } from '../../../project';

register({ channels } as HandlerDeps);

const list = (rootPath: string) => request('brain-memory-list', rootPath);
const change = (rootPath: string, op?: object) => request('brain-memory-ops', { rootPath, op });

it('lists and changes the layers, and tells whether the agent learns by itself', async () => {
  const { root } = makeProject();
  for (const folder of ['.vqr/memory', 'ai']) mkdirSync(join(root, folder), { recursive: true });
  writeFileSync(join(root, '.vqr/memory/L3-project.md'), '- 用 pnpm\n');
  expect(await list(root)).toMatchObject({
    ok: true,
    layers: { L3: { entries: [{ text: '用 pnpm', i: 0 }] } },
  });
  expect(await list(root)).not.toHaveProperty('auto_learn');
  writeFileSync(join(root, 'ai/brain.json'), '{}');
  expect(await list(root)).toMatchObject({ auto_learn: true });
  // As a Windows editor writes it.
  writeFileSync(join(root, '.vqr/brain.json'), '\ufeff{"auto_learn":false}');
  expect(await list(root)).toMatchObject({ auto_learn: false });
  writeFileSync(join(root, '.vqr/brain.json'), '{');
  expect(await list(root)).not.toHaveProperty('auto_learn');

  expect(await change(root, { type: 'delete', layer: 'L3', i: 0, text: '用 pnpm' })).toEqual({ ok: true });
  expect(await list(root)).toMatchObject({ layers: { L3: { entries: [] } } });
});

it('answers every request that it refuses', async () => {
  const { root } = makeProject();
  const gone = join(root, 'gone');
  expect(await list(gone)).toEqual({ ok: false, error: `项目目录不存在：${gone}` });
  expect(await change(gone, { type: 'delete' })).toEqual({ ok: false, error: '项目目录不存在' });
  Object.assign(kitRoots, { resources: undefined, base: '/nowhere', application: '/nowhere' });
  expect(await change(root, {})).toEqual({ ok: false, error: '缺少操作类型' });
  const error = '记忆工具未随客户端分发，请更新 VQR 桌面端';
  expect([await list(root), await change(root, { type: 'delete' })]).toEqual([
    { ok: false, error },
    { ok: false, error },
  ]);
});
