// Which coding agents find the brain's plug in the project.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { StalePlugs } from '../../../../channels/cockpit';
import { checkVersion } from '../templates/brain-plug-merge';

/** Agents to the file in which each looks for instructions. */
const HOSTS = {
  'Claude Code': 'CLAUDE.md',
  'Codex CLI': 'AGENTS.md',
  Cursor: '.cursor/rules/brain-coding.mdc',
  Windsurf: '.windsurfrules',
  'Gemini CLI': 'GEMINI.md',
  'ZID/通用 agents': 'AGENTS.md',
  CodeBuddy: 'AGENTS.md',
  WorkBuddy: 'AGENTS.md',
  通用兜底: 'START_SESSION.md',
};

export const plugsIn = (root: string) =>
  Object.entries(HOSTS).map(([name, file]) => ({ name, installed: existsSync(join(root, file)) }));

export function stalePlugs(root: string): StalePlugs | null {
  const files = ['AGENTS.md', 'CLAUDE.md', 'START_SESSION.md'].flatMap(file => {
    const { stale, found, current, reason } = checkVersion(join(root, file));
    return stale ? [{ file, found, current, reason }] : [];
  });
  return files[0] ? { stale: true, files, current: files[0].current } : null;
}
