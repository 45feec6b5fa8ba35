// The files that a day's work leaves in a project, and when files were changed.
import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../../common/attempt';

const inLogFolder = (root: string, name: string) => join(root, '开发文档', '01-变更日志', name);

export const planFile = (root: string, day: string) => inLogFolder(root, `${day}.3qa.md`);
export const changeLog = (root: string, day: string) => inLogFolder(root, `变更日志-${day}.md`);

/** The memory of projects from before it had layers. */
export const memoryFiles = (root: string) =>
  ['ai/MEMORY.md', 'VQR-AGENT-MEMORY.md'].map(name => join(root, name)).filter(file => existsSync(file));

/** None for a missing file. */
export const changedAt = (file: string): Date | undefined => attempt(() => statSync(file).mtime);
