// The list of groups.
import { callCloud } from '../../front-end/desktop';
import { create } from '../../front-end/dom';

interface Group {
  id: string;
  name: string;
  about: string;
}

const card = ({ id, name, about }: Group) =>
  create(
    'a',
    { className: 'card', href: `/group-chat?id=${encodeURIComponent(id)}&desktop=1` },
    create('strong', {}, name),
    create('span', { className: 'faint' }, about),
  );

async function show(): Promise<void> {
  const groups = (await callCloud('/groups')) as Group[];
  const none = create('p', { className: 'faint' }, '还没有群聊');
  document.querySelector('.group-list')!.replaceChildren(...(groups.length > 0 ? groups.map(card) : [none]));
}

void show();
