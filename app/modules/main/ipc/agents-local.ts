// Request channels: private agents kept on this machine, each in a file of its own as the page gives it.
import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';
import type { StoredAgent } from '../../../channels/agents';
import { attempt } from '../../../common/attempt';
import { isRecord } from '../../../common/is-record';
import { idOf } from '../data/record-id';
import { readRecord, writeRecord } from '../files/json-file';
import { answerData } from './answer-data';
import type { HandlerDeps } from './deps';

export function register({ channels }: HandlerDeps): void {
  channels.handle('vqr-agent-save', (_event, payload) =>
    answerData(() => {
      const agentId = agentOf(payload);
      writeRecord(fileOf(agentId), payload as object);
      return { agentId };
    }),
  );
  channels.handle('vqr-agent-remove', (_event, payload) =>
    answerData(() => {
      const agentId = agentOf(payload);
      rmSync(fileOf(agentId), { force: true });
      return { agentId };
    }),
  );
  channels.handle('vqr-agent-list', () => answerData(listAgents));
  channels.handle('vqr-agent-get', (_event, payload) =>
    answerData(() => {
      const agent = readRecord<StoredAgent>(fileOf(agentOf(payload)));
      if (!agent) throw new Error('本机没有这个智能体');
      return agent;
    }),
  );
}

const store = () => join(app.getPath('userData'), 'agents');
const fileOf = (agentId: string) => join(store(), `${agentId}.json`);

function agentOf(payload: unknown): string {
  const { agentId, agent_id, id } = isRecord(payload) ? payload : {};
  return idOf(agentId || agent_id || id);
}

/** A damaged one is left out and costs no other. */
function listAgents(): StoredAgent[] {
  const names = attempt(() => readdirSync(store()), []).filter(name => name.endsWith('.json'));
  return names.flatMap(name => attempt(() => readRecord<StoredAgent>(join(store(), name))) ?? []);
}
