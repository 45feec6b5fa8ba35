// The list of conversations, each with messages of its own; a task can move into a window of its own.
import {
  forgetConversation,
  type KeptConversation,
  keepConversation,
  keptConversations,
  keptRuns,
} from './conversation-store';
import { desktop, floatingTask, floatingTaskName, programStart } from './desktop';
import { VQDialog } from './dialogs';
import { create, escapeHtml, followEnd, icon, iconButton, showEnd } from './dom';
import { type Conversation as ConversationWithRuns, followsRuns, showRuns } from './runs';
import { createWelcome, PROPOSAL_EVENT, type Proposal } from './welcome';

const REFRESH_MS = 2000;
/** The conversation that the user looks at, also after the page was loaded anew. */
const SHOWN = 'shown-conversation';

interface Conversation extends ConversationWithRuns {
  /** In the list. */
  entry: HTMLElement;
}

const conversations: Conversation[] = [];
let current: Conversation | undefined;

const list = create('div', { className: 'conversation-list' });
export const conversationTitle = create('strong', { className: 'conversation-name' });
export const messagePane = create('div', { className: 'message-pane' });
export const currentConversation = () => current!;

function select(conversation: Conversation): void {
  current = conversation;
  sessionStorage.setItem(SHOWN, conversation.id);
  conversationTitle.textContent = conversation.name;
  messagePane.replaceChildren(conversation.messages);
  showLatest();
  showList();
}

/** Elements scroll only in the document: the page calls this again when it stands. */
export function showLatest(): void {
  const { messages, entry } = currentConversation();
  entry.scrollIntoView({ block: 'nearest' });
  showEnd(messages);
}

const isShown = ({ messages }: Conversation) => messagePane.contains(messages);

/** Where a question belongs that no run here waits for; the ball's have no place of their own. */
export const placeOf = (id: unknown) =>
  (conversations.find(conversation => conversation.id === id) ?? currentConversation()).messages;

/** Shows a question where it stands; whatever the user was looking at waits for the answer. */
export function reveal(question: HTMLElement): void {
  const asking = conversations.find(({ messages }) => messages.contains(question));
  if (asking && !isShown(asking)) select(asking);
  question.scrollIntoView({ block: 'nearest' });
}

/** Lays a step into the composer, which stands under a conversation. */
export function propose(step: Proposal): void {
  const conversation = currentConversation();
  if (!isShown(conversation)) select(conversation);
  messagePane.dispatchEvent(new CustomEvent<Proposal>(PROPOSAL_EVENT, { detail: step }));
}

function showConversation({ id, type, name }: KeptConversation): Conversation {
  const messages = create('div', { className: 'messages' }, createWelcome());
  const entry = entryOf({ id, type, name }, () => select(conversation));
  const conversation: Conversation = { id, type, name, messages, entry };
  conversations.push(conversation);
  list.append(conversation.entry);
  select(conversation);
  return conversation;
}

function addConversation(type: Conversation['type'], name: string): void {
  keepConversation(showConversation({ id: `${type}_${Date.now()}`, type, name }));
}

/** Shows what other windows have run, or this one before its page was left. Answers whether it is still kept. */
async function refresh(conversation: Conversation): Promise<boolean> {
  const runs = await keptRuns(conversation.id);
  if (!runs) return false;
  followEnd(conversation.messages, () => showRuns(conversation, runs));
  return true;
}

/** The task of a floating window, else all that are kept. */
export async function openConversations(): Promise<void> {
  if (floatingTask !== undefined) {
    const task = showConversation({ id: floatingTask, type: 'task', name: floatingTaskName });
    await refresh(task);
    // The program tells only the main window how its runs go on.
    setInterval(() => followsRuns() && refresh(task), REFRESH_MS);
    return;
  }
  const shown = sessionStorage.getItem(SHOWN);
  const kept = await keptConversations();
  await Promise.all(kept.map(conversation => refresh(showConversation(conversation))));
  const shownBefore = conversations.find(({ id }) => id === shown);
  if (shownBefore) select(shownBefore);
  if (kept.length === 0) addConversation('teacher', '桌面助手');
}

/** The group chat stands in the place of a conversation: what runs in this page goes on meanwhile. */
function showGroups(): void {
  conversationTitle.textContent = '群聊广场';
  messagePane.replaceChildren(create('iframe', { src: '/groups?desktop=1', title: '群聊广场' }));
  showList();
}

function drop(conversation: Conversation): void {
  const index = conversations.indexOf(conversation);
  conversations.splice(index, 1);
  const hadFocus = conversation.entry.contains(document.activeElement);
  conversation.entry.remove();
  if (conversations.length === 0) addConversation('task', '新任务');
  else if (conversation === current) select(conversations[Math.max(0, index - 1)]!);
  if (hadFocus) currentConversation().entry.querySelector('button')!.focus();
}

async function removeConversation(id: string): Promise<void> {
  const conversation = conversations.find(candidate => candidate.id === id);
  if (!conversation) return;
  if (floatingTask === undefined) {
    drop(conversation);
    desktop.closeFloatingWindow(id);
  }
  await forgetConversation(id);
  const rootPath = localStorage.getItem('workspace_dir');
  if (rootPath) await desktop.pipelineCleanup({ rootPath, sessionId: id, reason: 'deleted', archive: true });
  // The main window looks for the task that it gets back, and finds that it is gone.
  if (floatingTask !== undefined) desktop.floatingDock(id);
}

/** The desktop's own page for floating tasks puts its dialog in the place of this question. */
async function confirmRemoveConversation(id: string): Promise<void> {
  const conversation = conversations.find(candidate => candidate.id === id);
  if (!conversation) return;
  const title = `关闭「${conversation.name}」？`;
  if (
    await VQDialog.confirm('这个对话的记录会一起清除，正在运行的操作会停下。', { title, okText: '关闭对话' })
  )
    removeConversation(id);
}

/** Asks by the global name, which the desktop's own page may have replaced. */
export const askToClose = (id: string) =>
  (window as unknown as { confirmRemoveConversation(id: string): void }).confirmRemoveConversation(id);

function detach({ id, name }: KeptConversation): void {
  const workspace = localStorage.getItem('workspace_dir') ?? '';
  const query = new URLSearchParams({ workspace, programStart });
  desktop.createFloatingWindow(id, name, screenX + 120, screenY + 120, String(query));
}

const entryOf = (kept: KeptConversation, open: () => void) =>
  create(
    'div',
    { className: 'conv-item' },
    create(
      'button',
      { type: 'button', className: 'conversation', onclick: open },
      icon(kept.type === 'task' ? 'tool' : 'chat'),
      create('span', {}, kept.name),
    ),
    kept.type === 'task' && iconButton('detach', '放到单独的窗口', () => detach(kept)),
    iconButton('close', '关闭对话', () => askToClose(kept.id)),
  );

/** Those with an open question are marked. The entries stay as they are, or the keyboard would lose its place. */
export function showList(): void {
  for (const conversation of conversations) {
    const { entry, messages } = conversation;
    entry.classList.toggle('current', isShown(conversation));
    entry.classList.toggle('waiting', messages.querySelector('.approval:not(.answered)') !== null);
  }
}

export function createSidebar(foot: HTMLElement, ...links: HTMLElement[]): HTMLElement {
  let tasks = conversations.filter(({ type }) => type === 'task').length;
  const add = () => addConversation('task', `新任务 ${++tasks}`);
  desktop.onDockTask(async taskId => {
    const docked = conversations.find(({ id }) => id === taskId);
    if (!docked) return;
    if (await refresh(docked)) select(docked);
    else drop(docked);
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
