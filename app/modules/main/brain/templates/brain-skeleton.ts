// Lays out a project's development documents, which serve agents as their memory between conversations.
// Nothing in the program calls it yet.
import { existsSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { replaceFileSync } from '../../files/replace-file';
import { DIR_READMES } from './brain-skeleton-docs';
import { templateText } from './template-text';

const ROOT = '开发文档';

/** What an agent reads before it works, by file name. */
export const DOCS = Object.fromEntries(
  [
    'AI-RULES.md',
    'AI会话启动SOP.md',
    '编程纪律.md',
    '自检.md',
    'AI上下文-项目速览.md',
    '接口契约.md',
    '开发文档管理.md',
  ].map(name => [name, templateText(`skeleton/00-必读/${name}`)]),
);

const TODO_TPL = templateText('skeleton/待办事项.md');

export interface Step {
  step: string;
  ok: boolean;
  detail: string;
}

/** A file that exists stays as the user has made it. */
export function writeSkeleton(rootPath: string, steps: Step[]): void {
  const write = (name: string, text: string): boolean => {
    const file = join(rootPath, ROOT, name);
    if (existsSync(file)) return false;
    mkdirSync(dirname(file), { recursive: true });
    replaceFileSync(file, text);
    return true;
  };
  const documents = Object.entries(DOCS).map(([name, text]) => write(join('00-必读', name), text));
  const readmes = Object.entries(DIR_READMES).map(([folder, text]) => {
    write(join(folder, '.gitkeep'), '');
    return write(join(folder, 'README.md'), text);
  });
  documents.push(write('待办事项.md', TODO_TPL));

  const written = [...documents, ...readmes].filter(Boolean).length;
  const kept = documents.filter(isNew => !isNew).length;
  const detail = `七件套新建 ${written}（已存在跳过 ${kept}）+ 5 目录`;
  steps.push({ step: '开发文档骨架', ok: true, detail });
}
