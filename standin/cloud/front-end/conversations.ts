// The list of conversations, each with messages of its own; a task can move into a window of its own.
import { desktop, floatingTask } from './desktop';
import { VQDialog } from './dialogs';
import { create, escapeHtml, icon, iconButton } from './dom';
import { createWelcome } from './welcome';

export interface Conversation {
  id: string;
  type: 'teacher' | 'task';
  name: string;
  messages: HTMLElement;
  /** Keys of the pipeline's stations that are done, as its tools last told. */
  stationsDone?: string[];
}

const conversations: Conversation[] = [];
let current: Conversation | undefined;

const list = create('div', { className: 'conversation-list' });
export const conversationTitle = create('strong', { className: 'conversation-name' });
export const messagePane = create('div', { className: 'message-pane' });
export const currentConversation = () => current!;

function select(conversation: Conversation): void {
  current = conversation;
  conversationTitle.textContent = conversation.name;
  messagePane.replaceChildren(conversation.messages);
  showList();
}

export function addConversation(
  type: Conversation['type'],
  name: string,
  id = `${type}_${Date.now()}`,
): void {
  const messages = create('div', { className: 'messages' }, createWelcome());
  conversations.push({ id, type, name, messages });
  select(conversations.at(-1)!);
}

function removeConversation(id: string): void {
  const index = conversations.findIndex(conversation => conversation.id === id);
  if (index < 0) return;
  conversations.splice(index, 1);
  const rootPath = localStorage.getItem('workspace_dir');
  if (rootPath) desktop.pipelineCleanup({ rootPath, sessionId: id, reason: 'deleted', archive: true });
  if (floatingTask !== undefined) desktop.closeFloatingWindow(floatingTask);
  else if (conversations.length === 0) addConversation('task', '新任务');
  else select(conversations[Math.max(0, index - 1)]!);
}

/** The desktop's own page for floating tasks puts its dialog in the place of this question. */
async function confirmRemoveConversation(id: string): Promise<void> {
  const conversation = conversations.find(candidate => candidate.id === id);
  if (!conversation) return;
  const title = `关闭「${conversation.name}」？`;
  if (await VQDialog.confirm('这个对话的记录会一起清除。', { title, okText: '关闭对话' }))
    removeConversation(id);
}

/** Asks by the global name, which the desktop's own page may have replaced. */
export const askToClose = (id: string) =>
  (window as unknown as { confirmRemoveConversation(id: string): void }).confirmRemoveConversation(id);

function detach({ id, name }: Conversation): void {
  const workspace = encodeURIComponent(localStorage.getItem('workspace_dir') ?? '');
  desktop.createFloatingWindow(id, name, screenX + 120, screenY + 120, `workspace=${workspace}`);
}

function entryOf(conversation: Conversation): HTMLElement {
  const { id, type, name } = conversation;
  const open = create(
    'button',
    { type: 'button', className: 'conversation', onclick: () => select(conversation) },
    icon(type === 'task' ? 'tool' : 'chat'),
    create('span', {}, name),
  );
  const entry = create(
    'div',
    { className: 'conv-item' },
    open,
    type === 'task' && iconButton('detach', '放到单独的窗口', () => detach(conversation)),
    iconButton('close', '关闭对话', () => askToClose(id)),
  );
  entry.classList.toggle('current', conversation === current);
  return entry;
}

function showList(): void {
  list.replaceChildren(...conversations.map(entryOf));
}

export function createSidebar(foot: HTMLElement, ...links: HTMLElement[]): HTMLElement {
  let tasks = 0;
  const add = () => addConversation('task', `新任务 ${++tasks}`);
  desktop.onDockTask(taskId => {
    const docked = conversations.find(({ id }) => id === taskId);
    if (docked) select(docked);
  });
  return create(
    'aside',
    { className: 'sidebar' },
    create('button', { type: 'button', className: 'new-task', onclick: add }, icon('plus'), '新任务'),
    list,
    ...links,
    create('a', { className: 'link', href: '/groups' }, icon('group'), '群聊广场'),
    foot,
  );
}

Object.assign(window, { conversations, removeConversation, confirmRemoveConversation, escapeHtml });
