// What the agent may do, how and where: the permission mode, the kind of work and the workspace folder of the coming runs.
import { desktop, savedWorkspace } from './desktop';
import { create, icon, openAbove } from './dom';

export interface Access {
  permission_level: string;
  workspace_dir: string;
  allowed_categories: string[];
  /** In a conversation about programs the desktop holds the agent to the pipeline, unless the user is in a hurry. */
  preset?: string;
  fast_mode?: boolean;
}

const MODES = {
  'read-only': '仅可查看',
  'workspace-write': '工作区内修改',
  'danger-full-access': '完全访问',
};

/** Programs are written station by station, or straight away. */
const KINDS_OF_WORK: Record<string, Pick<Access, 'preset' | 'fast_mode'>> = {
  普通任务: { preset: undefined, fast_mode: false },
  编程: { preset: 'minimal', fast_mode: false },
  '编程 ⚡ 快速': { preset: 'minimal', fast_mode: true },
};

/** A page that is loaded again goes on as it was, or the agent would have more rights than before. */
function keepChoice(choice: HTMLSelectElement, use: (value: string) => void): void {
  const kept = sessionStorage.getItem(choice.title);
  if (kept) choice.value = kept;
  use(choice.value);
  choice.addEventListener('change', () => {
    sessionStorage.setItem(choice.title, choice.value);
    use(choice.value);
  });
}

function createWorkChoice(access: Access): HTMLElement {
  const choice = create(
    'select',
    { title: '任务类型' },
    ...Object.keys(KINDS_OF_WORK).map(name => create('option', {}, name)),
  );
  keepChoice(choice, kind => Object.assign(access, KINDS_OF_WORK[kind]));
  return create('label', { className: 'chip' }, icon('check'), choice);
}

const allowed = create('span', { className: 'allowed' });

/** For all conversations, until the user takes it back or the page is loaded anew. */
export function allowCategory({ allowed_categories }: Access, category: string, name: string): void {
  if (allowed_categories.includes(category)) return;
  allowed_categories.push(category);
  const chip = create(
    'button',
    {
      type: 'button',
      className: 'chip',
      title: '在所有对话里都不再问你。点一下收回',
      onclick: () => {
        allowed_categories.splice(allowed_categories.indexOf(category), 1);
        chip.remove();
      },
    },
    `已允许：${name}`,
    icon('close'),
  );
  allowed.append(chip);
}

export function createAccessBar(access: Access): HTMLElement {
  const mode = create(
    'select',
    { title: '权限' },
    ...Object.entries(MODES).map(([value, text]) => create('option', { value }, text)),
  );
  mode.value = access.permission_level;
  keepChoice(mode, level => {
    access.permission_level = level;
  });

  const name = create('span');
  const path = create('input', { placeholder: '文件夹的完整路径' });
  const hint = create('p', { className: 'faint' }, '智能体只在这个文件夹里直接改文件，别处先问你。');

  function useFolder(folder: string): void {
    access.workspace_dir = folder;
    localStorage.setItem('workspace_dir', folder);
    path.value = folder;
    name.textContent = folder.split(/[\\/]/).filter(Boolean).at(-1) ?? '选择工作区';
    button.title = folder || '还没有选择工作区';
  }

  async function browse(): Promise<void> {
    try {
      const choice = await desktop.selectWorkspace();
      if (!choice.canceled) useFolder(choice.path);
    } catch {
      hint.textContent = '打不开文件夹对话框，请直接输入路径。';
    }
  }

  path.addEventListener('change', () => useFolder(path.value.trim()));
  path.addEventListener('keydown', event => {
    if (event.key !== 'Enter') return;
    event.preventDefault();
    panel.hidePopover();
  });
  const panel = create(
    'div',
    { className: 'popover folder-panel', popover: 'auto' },
    create('h4', {}, '工作区文件夹'),
    create('div', { className: 'row' }, path, create('button', { type: 'button', onclick: browse }, '浏览…')),
    hint,
  );
  const button = create(
    'button',
    { type: 'button', className: 'chip', onclick: event => openAbove(event, panel) },
    icon('folder'),
    name,
  );
  useFolder(savedWorkspace);

  return create(
    'div',
    { className: 'access-bar' },
    create('label', { className: 'chip' }, icon('shield'), mode),
    allowed,
    createWorkChoice(access),
    button,
    panel,
  );
}
