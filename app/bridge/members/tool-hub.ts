// Tool runs, and what the agent is offered and reads before them.
import { fetchTools, heartbeat, reportResult, sendHeartbeat, sendOffline, toolChat } from '../cloud';
import { type MemberTable, orDefault } from '../relay';
import { executeToolWithHooks, registerExecuteToolHook } from '../tool-hooks';

const asText = (value: unknown) => String(orDefault(value, ''));

export const toolHubMembers = {
  // Tool runs
  executeTool: { make: executeToolWithHooks },
  registerExecuteToolHook: { value: registerExecuteToolHook },
  cancelExecuteTool: { request: 'cancel-execute-tool', args: execute_id => [{ execute_id }] },
  onToolProgress: { subscribe: 'tool-progress' },
  answerApproval: {
    request: 'approval-answer',
    args: (pendingId, outcome) => [{ pendingId: asText(pendingId), outcome: asText(outcome) }],
  },
  memorySnapshot: { request: 'memory-snapshot', args: arg => [orDefault(arg, {})] },
  memorySelfcheck: { request: 'memory-selfcheck' },
  getToolSchemas: { request: 'get-tool-schemas' },
  getSkillsLibrary: { request: 'skills-get-library' },
  // Reports to the cloud service
  reportResult: { value: reportResult },
  heartbeat: { value: heartbeat },
  fetchTools: { value: fetchTools },
  toolChat: { value: toolChat },
  sendHeartbeat: { value: sendHeartbeat },
  sendOffline: { value: sendOffline },
} satisfies MemberTable;
