// What an empty conversation shows: steps to try, each put into the composer by a click.
import { create } from './dom';

/** A step that the user may run. */
export interface Proposal {
  tool: string;
  params: Record<string, unknown>;
}

interface Example extends Proposal {
  text: string;
  detail: string;
}

const COUNT_TO_20 =
  'node -e "let n = 0; const t = setInterval(() => { console.log(++n); if (n === 20) clearInterval(t) }, 1000)"';

const EXAMPLES: Example[] = [
  { text: '看看文件夹', detail: '列出工作区里的文件', tool: 'ls', params: { path: '.' } },
  { text: '运行命令', detail: '输出会显示在这里', tool: 'pwsh', params: { command: 'echo "你好，桌面"' } },
  {
    text: '写到工作区外面',
    detail: '动手前会先问你',
    tool: 'write',
    params: { file_path: '../桌面问候.txt', content: '你好！' },
  },
  {
    text: '后台任务',
    detail: '数到二十，随时可以停',
    tool: 'pwsh',
    params: { command: COUNT_TO_20, run_in_background: true },
  },
];

/** Chosen ones bubble up as this event. */
export const PROPOSAL_EVENT = 'proposal';

export function createWelcome(): HTMLElement {
  const cards = EXAMPLES.map(example => {
    const card = create(
      'button',
      { type: 'button', className: 'example' },
      create('strong', {}, example.text),
      create('span', {}, example.detail),
    );
    card.addEventListener('click', () =>
      card.dispatchEvent(new CustomEvent<Proposal>(PROPOSAL_EVENT, { detail: example, bubbles: true })),
    );
    return card;
  });
  return create(
    'section',
    { className: 'welcome' },
    create('h1', {}, '想让桌面做点什么？'),
    create('p', { className: 'faint' }, '选一个工具，填好参数，它就在你的电脑上运行。'),
    create('div', { className: 'examples' }, ...cards),
  );
}
