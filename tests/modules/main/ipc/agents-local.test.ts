import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';
import { expect, it } from 'vitest';
import { register } from '../../../../app/modules/main/ipc/agents-local';
import type { HandlerDeps } from '../../../../app/modules/main/ipc/deps';
import { channels, request } from '../../../channels';

register({ channels } as HandlerDeps);

it('keeps private agents as the page gives them', async () => {
  const writer = { agentId: 'writer-1', prompt: '写作', tools: [{ name: 'read' }] };
  const painter = { id: 2, name: '画家' };
  expect(await request('vqr-agent-list')).toEqual({ ok: true, data: [] });
  expect(await request('vqr-agent-save', writer)).toEqual({ ok: true, data: { agentId: 'writer-1' } });
  await request('vqr-agent-save', { ...painter, name: '旧' });
  await request('vqr-agent-save', painter);
  const store = join(app.getPath('userData'), 'agents');
  expect(JSON.parse(readFileSync(join(store, 'writer-1.json'), 'utf8'))).toEqual(writer);
  expect(await request('vqr-agent-get', { agent_id: 'writer-1' })).toEqual({ ok: true, data: writer });

  writeFileSync(join(store, 'damaged.json'), '{');
  expect(await request('vqr-agent-list')).toEqual({ ok: true, data: [painter, writer] });
  expect(await request('vqr-agent-remove', { id: 2 })).toEqual({ ok: true, data: { agentId: '2' } });
  expect(await request('vqr-agent-get', { id: 2 })).toEqual({ ok: false, error: '本机没有这个智能体' });
  expect(await request('vqr-agent-save', { id: '../x' })).toMatchObject({ ok: false });
  expect(await request('vqr-agent-save')).toMatchObject({ ok: false });
});
