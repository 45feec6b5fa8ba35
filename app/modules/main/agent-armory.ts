// What cloud agents bring along: their tool servers and the tools that these offer.
import type { ArmoryDeps } from './deps';

export interface McpTool {
  name: string;
  description: string;
  parameters: Record<string, unknown>;
  externalOnly?: boolean;
}

const connectedTools: McpTool[] = [];

export const getMcpTools = (): McpTool[] => [...connectedTools];

export function setupAgentArmory(_deps: ArmoryDeps): void {}
