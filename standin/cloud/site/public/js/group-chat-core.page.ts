// The group chat's data and messages, under the page globals that the group chat's page calls.
import { callCloud } from '../../../front-end/desktop';
import { create, escapeHtml } from '../../../front-end/dom';

interface Message {
  id: number;
  author: string;
  text: string;
}

const byId = (id: string) => document.getElementById(id)!;
const group = `/groups/${new URLSearchParams(location.search).get('id') ?? 'desktop'}`;
let lastId = 0;

async function loadGroup(): Promise<void> {
  try {
    const data = (await callCloud(group)) as { name: string; teacherMembers: { name: string }[] };
    Object.assign(window, { groupData: data });
    byId('groupName').textContent = data.name;
    byId('groupMeta').textContent = `${data.teacherMembers.length} 位成员`;
    byId('disbandBtn').style.display = '';
  } catch {
    byId('groupName').textContent = '群聊';
    byId('notFound').style.display = '';
    byId('emptyState').style.display = 'none';
    byId('input').parentElement!.style.display = 'none';
  }
}

function bubble({ author, text }: Message): HTMLElement {
  const message = create('article', {}, create('small', {}, author), create('p', {}, text));
  message.classList.toggle('own', author === '我');
  return message;
}

/** Answers whether there was anything new. */
async function loadMessages(): Promise<boolean> {
  const messages = (await callCloud(`${group}/messages`)) as Message[];
  const news = messages.filter(({ id }) => id > lastId);
  lastId = Math.max(lastId, messages.at(-1)?.id ?? 0);
  byId('emptyState').style.display = messages.length ? 'none' : '';
  byId('msgList').append(...news.map(bubble));
  if (news.length) byId('msgList').lastElementChild?.scrollIntoView();
  return news.length > 0;
}

async function sendMessage(): Promise<void> {
  const input = byId('input') as HTMLTextAreaElement;
  const text = input.value.trim();
  if (!text) return;
  input.value = '';
  input.dispatchEvent(new Event('input'));
  await callCloud(`${group}/messages`, { method: 'POST', body: JSON.stringify({ text }) });
  await loadMessages();
}

Object.assign(window, {
  api: callCloud,
  loadGroup,
  loadMessages,
  sendMessage,
  escapeHtml,
  user: undefined,
  groupData: undefined,
});
