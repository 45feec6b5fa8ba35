// Agents, skills and conversations that are kept on this machine.
import { type MemberTable, orDefault } from '../relay';

export const agentsMembers = {
  // Duty agents
  getDutyWorkflow: { request: 'duty-workflow-get', args: 1 },
  saveDutyWorkflow: { request: 'duty-workflow-save', args: 1 },
  getDutyPrompt: { request: 'duty-prompt-get', args: 1 },
  saveDutyPrompt: { request: 'duty-prompt-save', args: 1 },
  getCustomAgents: { request: 'custom-agents-get' },
  saveCustomAgents: { request: 'custom-agents-save', args: 1 },
  // Skill store
  installSkill: { request: 'vqr-skill-install', args: 1 },
  removeSkill: { request: 'vqr-skill-remove', args: 1 },
  listMySkills: { request: 'vqr-skill-list-my' },
  getSkill: { request: 'vqr-skill-get', args: 1 },
  // Private agents
  saveAgent: { request: 'vqr-agent-save', args: 1 },
  removeAgent: { request: 'vqr-agent-remove', args: 1 },
  listAgents: { request: 'vqr-agent-list' },
  getAgent: { request: 'vqr-agent-get', args: 1 },
  // Local conversations
  sessionList: { request: 'vqr-session-list', args: opts => [orDefault(opts, {})] },
  sessionLoad: { request: 'vqr-session-load', args: (id, opts) => [id, orDefault(opts, {})] },
  sessionCreate: { request: 'vqr-session-create', args: (id, meta) => [id, orDefault(meta, {})] },
  sessionAppend: { request: 'vqr-session-append', args: 2 },
  sessionDelete: { request: 'vqr-session-delete', args: (id, opts) => [id, orDefault(opts, {})] },
  sessionUsage: { request: 'vqr-session-usage' },
  sessionRebuild: { request: 'vqr-session-rebuild' },
  sessionPurgeTrash: { request: 'vqr-session-purge-trash' },
  sessionPatch: { request: 'vqr-session-patch', args: 2 },
  sessionMigrateOne: {
    request: 'vqr-session-migrate-one',
    args: (id, detail) => [id, orDefault(detail, {})],
  },
  sessionMigrateProgress: { request: 'vqr-session-migrate-progress' },
  // Agent armory and MCP
  resolveArmory: { request: 'armory-resolve', args: 3 },
  connectMcp: { request: 'armory-connect-mcp', args: 1 },
  disconnectMcp: { request: 'armory-disconnect-mcp' },
  mcpListTools: { request: 'mcp-list-tools' },
  mcpCallTool: { request: 'mcp-call-tool', args: (name, args) => [{ name, args }] },
} satisfies MemberTable;
