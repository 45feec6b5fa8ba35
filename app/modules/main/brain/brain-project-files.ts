// Shows the cockpit the brain files of one project, and opens them for the user.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BrainFile } from '../../../../ai/tools/brain-paths';
import type { Opened } from '../../../channels/brain';
import type { ProjectFileItem, ProjectFilesView } from '../../../channels/cockpit';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { makeFolder } from '../files/make-folder';
import { stats } from './brain-gate-stats';
import { countAssertions, countBullets, ownTextOf } from './brain-text';
import { knownPaths } from './kit';
import { openWith } from './open-brain-file';

export function view(root: string): ProjectFilesView {
  try {
    return {
      available: true,
      root,
      files: knownPaths()
        .projectFiles(root)
        .map(entry => itemOf(root, entry)),
    };
  } catch {
    return { available: false, root, files: [] };
  }
}

function itemOf(root: string, entry: BrainFile): ProjectFileItem {
  const { key, title, desc, file } = entry;
  if (entry.gate) return gateItem(root, entry);
  const exists = existsSync(file);
  const text = exists ? attempt(() => (entry.dir ? folderText(file) : readFileSync(file, 'utf8')), '') : '';
  // Unlike in the user's own files, examples in comments count as well.
  const items = countBullets(text);
  const assertions = entry.dir && key === 'assertions' && { ...countAssertions(text), total: items };
  return { key, title, desc, path: file, exists, ...ownTextOf(text), items, ...assertions };
}

function gateItem(root: string, { key, title, desc }: BrainFile): ProjectFileItem {
  const detail = stats(root);
  const { available, summary } = detail;
  const shown = { exists: available, filled: available, readonly: true, items: 0, preview: '' };
  return { key, title, desc, path: '', ...shown, gate: true, summary, detail };
}

const folderText = (folder: string): string =>
  readdirSync(folder)
    .filter(name => name.endsWith('.md') && name.toLowerCase() !== 'readme.md')
    .map(name => attempt(() => readFileSync(join(folder, name), 'utf8'), ''))
    .join('\n');

const FORMAT = '格式：**改了 X → 必须同步/重跑 Y**（每条一行，以 `- ` 开头，带 `[L4]` 层级标记）。\n';

/** A missing file is made first, with a heading and what it is for. */
export function open(root: string, key: string): Opened {
  if (!root) return { ok: false, error: '未找到项目根' };
  try {
    const entry = knownPaths()
      .projectFiles(root)
      .find(candidate => candidate.key === key);
    if (!entry) return { ok: false, error: `未知文件: ${key}` };
    const { title, desc, file } = entry;
    // The gate is a folder that has no text of its own.
    if (entry.gate) makeFolder(file);
    const head = `# ${title}\n\n> ${desc}\n\n`;
    return entry.dir ? openWith(join(file, 'README.md'), head + FORMAT, file) : openWith(file, head);
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}
