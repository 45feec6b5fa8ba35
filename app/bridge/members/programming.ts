// Programming mode and the page's local data: brain, pipeline, skills, private agents, conversations, armory.
import { type MemberTable, orDefault } from '../relay';

export const programmingMembers = {
  // Brain cockpit
  brainPanelStatus: { request: 'brain-panel-status', args: 2 },
  brainFilesMap: { request: 'brain-files-map', args: 1 },
  brainOpenUserGlobal: { request: 'brain-open-user-global', args: 1 },
  brainOpenProjectFile: { request: 'brain-open-project-file', args: 1 },
  // Brain git console
  brainGitOverview: { request: 'brain-git-overview', args: 1 },
  brainGitStatus: { request: 'brain-git-status', args: 1 },
  brainGitLog: { request: 'brain-git-log', args: 2 },
  brainGitDiff: { request: 'brain-git-diff', args: 2 },
  brainGitOps: { request: 'brain-git-ops', args: 2 },
  // Brain outbound whitelist and security events
  brainExfilGet: { request: 'brain-exfil-whitelist-get', args: 1 },
  brainExfilAdd: { request: 'brain-exfil-whitelist-add', args: 2 },
  brainExfilRemove: { request: 'brain-exfil-whitelist-remove', args: 2 },
  brainExfilFreeze: { request: 'brain-exfil-whitelist-freeze', args: 1 },
  brainExfilGuessType: { request: 'brain-exfil-guess-type', args: 1 },
  brainExfilSecurityEvents: { request: 'brain-exfil-security-events', args: 2 },
  // Brain memory
  brainMemoryList: { request: 'brain-memory-list', args: 1 },
  brainMemoryOps: { request: 'brain-memory-ops', args: (rootPath, op) => [{ rootPath, op }] },
  // Brain members without a handler
  brainUnauthAck: { request: 'brain-unauth-ack', args: 1 },
  brainSelectFolder: { request: 'brain-select-folder' },
  brainAutoLearnToggle: { request: 'brain-auto-learn-toggle', args: 2 },
  // Programming pipeline
  pipelineCleanup: { request: 'pipeline-cleanup', args: 1 },
  pipelineSoftenLock: { request: 'pipeline-soften-lock', args: 1 },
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
