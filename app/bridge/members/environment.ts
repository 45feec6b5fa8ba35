// What the machine has and lacks: its check and its installs.
import type { MemberTable } from '../relay';

export const environmentMembers = {
  // Environment panel
  checkEnv: { request: 'check-python-env' },
  getEnvSnapshot: { request: 'get-env-snapshot' },
  installDeps: { request: 'install-python-deps', args: 1 },
  installRapidocr: { request: 'install-rapidocr', args: 1 },
  uninstallRapidocr: { request: 'uninstall-rapidocr', args: 1 },
  installVideoDeps: { request: 'install-video-deps', args: 1 },
  uninstallVideoDeps: { request: 'uninstall-video-deps', args: 1 },
  installHyperframes: { request: 'install-hyperframes', args: 1 },
  uninstallHyperframes: { request: 'uninstall-hyperframes', args: 1 },
  previewReadFile: { request: 'preview-read-file', args: 1 },
  writeTextFile: { request: 'preview-write-file', args: 2 },
  onInstallProgress: { subscribe: 'install-progress' },
  // Nothing answers or sends these
  installOfficeDoc: { request: 'install-office-doc', args: 1 },
  uninstallOfficeDoc: { request: 'uninstall-office-doc', args: 1 },
  onInstallDone: { subscribe: 'install-done' },
} satisfies MemberTable;
