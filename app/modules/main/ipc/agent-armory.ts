// Request channels: what cloud agents bring along, their tool servers above all.
import { resolveArmory } from '../tool-hub/armory';
import { callTool, connectServers, disconnectServers, getMcpTools } from '../tool-hub/mcp-tools';
import { answerData } from './answer-data';
import type { ArmoryDeps } from './deps';

export function setupAgentArmory({ channels }: Partial<ArmoryDeps>): void {
  if (!channels) {
    console.warn('[AgentArmory] 没有请求通道注册表，未注册');
    return;
  }
  channels.handle('armory-resolve', (_event, agentConfig, apiBase, token) =>
    answerData(() => resolveArmory(agentConfig, apiBase, token)),
  );
  channels.handle('armory-connect-mcp', (_event, loader) => answerData(() => connectServers(loader)));
  channels.handle('armory-disconnect-mcp', () => answerData(disconnectServers));
  channels.handle('mcp-list-tools', () => answerData(getMcpTools));
  channels.handle('mcp-call-tool', (_event, request) =>
    answerData(() => callTool(String(request?.name), request?.args)),
  );
}
