// The list of conversations, each with messages of its own; a task can move into a window of its own.
import type { StepResult } from '../../../app/common/tool-types';
import type { FinishedRun, Conversation as KeptConversation } from '../conversations';
import { callCloud, desktop, floatingTask, floatingTaskName } from './desktop';
import { VQDialog } from './dialogs';
import { create, escapeHtml, icon, iconButton } from './dom';
import { finishedCard } from './run-card';
import { createWelcome } from './welcome';

export interface Conversation extends Pick<KeptConversation, 'id' | 'type' | 'name'> {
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
  conversation.messages.scrollTop = conversation.messages.scrollHeight;
  showList();
}

const isShown = ({ messages }: Conversation) => messagePane.contains(messages);

/** Has the service keep a conversation or forget it; one that it doesn't know any more goes on here. */
const keep = (id: string, method: string, body?: unknown) =>
  callCloud(`/conversations/${id}`, { method, body: JSON.stringify(body) }).catch(() => undefined);

/** Hands over a run that has ended, for the other windows and for later. */
export const keepRun = ({ id }: Conversation, run: FinishedRun) => keep(`${id}/runs`, 'POST', run);

/** Shows a question where it stands; whatever the user was looking at waits for the answer. */
export function reveal(question: HTMLElement): void {
  const asking = conversations.find(({ messages }) => messages.contains(question));
  if (asking && !isShown(asking)) select(asking);
  question.scrollIntoView({ block: 'nearest' });
}

function showConversation({ id, type, name }: Omit<Conversation, 'messages'>): Conversation {
  const messages = create('div', { className: 'messages' }, createWelcome());
  const conversation = { id, type, name, messages };
  conversations.push(conversation);
  select(conversation);
  return conversation;
}

function addConversation(type: Conversation['type'], name: string): void {
  const conversation = { id: `${type}_${Date.now()}`, type, name };
  showConversation(conversation);
  keep(conversation.id, 'PUT', conversation);
}

/** What the tools of the pipeline tell the page's progress bar. */
interface PipelineProgress {
  items: { k: string; done: boolean }[];
}

export function noteStations(conversation: Conversation, { pipeline }: StepResult): void {
  const { items } = (pipeline ?? {}) as Partial<PipelineProgress>;
  if (items) conversation.stationsDone = items.filter(({ done }) => done).map(({ k }) => k);
}

/** Adds the runs that another window has made, or this one before its page was left. */
function showRuns(conversation: Conversation, runs: FinishedRun[]): void {
  const { messages } = conversation;
  const shown = new Set([...messages.querySelectorAll<HTMLElement>('.run')].map(run => run.dataset['run']));
  for (const run of runs.filter(({ id }) => !shown.has(id))) {
    messages.append(finishedCard(run));
    noteStations(conversation, run.result);
  }
  messages.scrollTop = messages.scrollHeight;
}

async function refresh(conversation: Conversation): Promise<void> {
  const kept = (await keep(conversation.id, 'GET')) as KeptConversation | undefined;
  showRuns(conversation, kept?.runs ?? []);
}

/** The task of a floating window, else all that the service keeps. */
export async function openConversations(): Promise<void> {
  if (floatingTask !== undefined) {
    await refresh(showConversation({ id: floatingTask, type: 'task', name: floatingTaskName }));
    return;
  }
  const kept = (await callCloud('/conversations')) as KeptConversation[];
  for (const conversation of kept) showRuns(showConversation(conversation), conversation.runs);
  if (kept.length === 0) addConversation('teacher', '桌面助手');
}

/** The group chat stands in the place of a conversation: what runs in this page goes on meanwhile. */
function showGroups(): void {
  conversationTitle.textContent = '群聊广场';
  messagePane.replaceChildren(create('iframe', { src: '/groups?desktop=1', title: '群聊广场' }));
  showList();
}

function removeConversation(id: string): void {
  const index = conversations.findIndex(conversation => conversation.id === id);
  if (index < 0) return;
  conversations.splice(index, 1);
  keep(id, 'DELETE');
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
  entry.classList.toggle('current', isShown(conversation));
  return entry;
}

function showList(): void {
  list.replaceChildren(...conversations.map(entryOf));
}

export function createSidebar(foot: HTMLElement, ...links: HTMLElement[]): HTMLElement {
  let tasks = conversations.filter(({ type }) => type === 'task').length;
  const add = () => addConversation('task', `新任务 ${++tasks}`);
  desktop.onDockTask(taskId => {
    const docked = conversations.find(({ id }) => id === taskId);
    if (!docked) return;
    select(docked);
    refresh(docked);
  });
  return create(
    'aside',
    { className: 'sidebar' },
    create('button', { type: 'button', className: 'new-task', onclick: add }, icon('plus'), '新任务'),
    list,
    ...links,
    create(
      'button',
      { type: 'button', className: 'link groups', onclick: showGroups },
      icon('group'),
      '群聊广场',
    ),
    foot,
  );
}

Object.assign(window, { conversations, removeConversation, confirmRemoveConversation, escapeHtml });
