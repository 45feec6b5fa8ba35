// The project brain and the programming pipeline.
import type { MemberTable } from '../relay';

export const brainMembers = {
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
} satisfies MemberTable;
