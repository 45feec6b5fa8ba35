// The ball's conversations: the cloud service keeps them, the page knows the current one.

function newSessionId(): string {
  const random = Math.floor(Math.random() * 1_000_000).toString(36);
  __ab.currentSessionId = `ball_${Date.now()}_${random}`;
  return __ab.currentSessionId;
}

const ballConversation = (): BallConversation => ({
  type: 'task',
  targetId: __ab.currentSessionId ?? newSessionId(),
  name: '悬浮助手',
});

function ballToast(kind: 'warning' | 'success' | 'info', text: string): void {
  if (typeof showToast !== 'undefined') showToast(kind, text);
}

/** A word of the ball's own in the panel. */
function sayInBallPanel(text: string): void {
  if (typeof addAssistantMessage === 'undefined') return;
  __VQR_CHAT_MESSAGES_EL = __ab.messagesEl;
  try {
    addAssistantMessage(text);
  } catch {}
}

interface CloudReply {
  ok?: boolean;
  sessions?: { session_id: string; preview?: string; last_at?: string }[];
  messages?: { role: string; content: string }[];
}

/** Login and address are those of the main window at this very moment. */
async function ballRequest(path: string, init: RequestInit = {}): Promise<Response> {
  const bridge = vqr();
  const [base = '', login = ''] = await Promise.all([bridge?.getApiBase?.(), bridge?.getToken?.()]);
  const headers = {
    Authorization: `Bearer ${login}`,
    'x-desktop-client': 'vqr-desktop/ball',
    ...init.headers,
  };
  return fetch(base.replace(/\/$/, '') + path, { ...init, headers });
}

async function askForBallSessions(id?: string, method = 'GET'): Promise<CloudReply> {
  const path = `/api/desktop/ball-sessions${id === undefined ? '' : `/${encodeURIComponent(id)}`}`;
  const response = await ballRequest(path, { method });
  // A refusal says nothing of the sessions: it must not read like an empty list.
  if (!response.ok) throw new Error(`${method} ${path}: ${response.status}`);
  return response.json();
}

/** A new session begins a new conversation on the server; an opened one goes on with its own. */
function syncBallTaskSession(): void {
  if (typeof _taskSessionId === 'undefined') return;
  const id = __ab.currentSessionId ?? '';
  const known = typeof _taskIdToSession === 'undefined' ? {} : _taskIdToSession;
  _taskSessionId = (known instanceof Map ? known.get(id) : known[id]) || '';
}

function clearBallPanel(): void {
  if (typeof messages !== 'undefined') messages.length = 0;
  __ab.messagesEl.replaceChildren();
}

function newSession(): void {
  newSessionId();
  closeDrawers();
  clearBallPanel();
  currentConversation = ballConversation();
  syncBallTaskSession();
  sayInBallPanel('新对话已开始，有什么可以帮你的？');
}

function openSessions(): void {
  loadSessionList();
  __ab.sessionsDrawer.hidden = false;
  __ab.settingsDrawer.hidden = true;
}

const AB_PREVIEW_LENGTH = 40;
const AB_MENU_MS = 4000;

/** Deleting takes two clicks, and the second soon after the first. */
function toggleBallSessionMenu(item: HTMLElement, id: string) {
  const open = item.querySelector('.ab-session-menu');
  if (open) return open.remove();
  const remove = abCreate(
    'button',
    { type: 'button', className: 'ab-session-menu-item', onclick: () => void deleteSession(id) },
    '🗑 删除会话',
  );
  const menu = abCreate('div', { className: 'ab-session-menu' }, remove);
  // A click beside the button doesn't open the session either.
  menu.addEventListener('click', event => event.stopPropagation());
  item.append(menu);
  setTimeout(() => menu.remove(), AB_MENU_MS);
}

function ballSessionItem({ session_id: id, preview, last_at }: NonNullable<CloudReply['sessions']>[number]) {
  const more = abCreate('button', { type: 'button', className: 'ab-session-more', title: '更多' }, '⋮');
  const item = abCreate(
    'div',
    { className: 'ab-session-item', onclick: () => void loadSession(id) },
    abCreate(
      'button',
      { type: 'button', className: 'ab-session-preview' },
      (preview || '(空)').slice(0, AB_PREVIEW_LENGTH),
    ),
    abCreate('div', { className: 'ab-session-time' }, last_at ?? ''),
    more,
  );
  more.addEventListener('click', event => {
    event.stopPropagation();
    toggleBallSessionMenu(item, id);
  });
  return item;
}

let newestBallList: Promise<CloudReply> | undefined;
let shownBallList: string | undefined;

async function loadSessionList(): Promise<void> {
  if (!vqr()) return;
  try {
    const list = askForBallSessions();
    newestBallList = list;
    const { sessions = [] } = await list;
    // An older answer may come last.
    if (list !== newestBallList) return;
    // A list that is still right keeps the menu that the user has opened in it.
    const content = JSON.stringify(sessions);
    if (content === shownBallList) return;
    shownBallList = content;
    const items = sessions.map(ballSessionItem);
    $('abSessionsList').replaceChildren(
      ...(items.length > 0 ? items : [abCreate('div', { className: 'ab-empty' }, '暂无历史对话')]),
    );
  } catch {
    // A list that was shown before stays.
    if (shownBallList !== undefined) return;
    const text = '历史对话没有取到，请检查网络后重试';
    $('abSessionsList').replaceChildren(abCreate('div', { className: 'ab-empty' }, text));
  }
}

async function deleteSession(id: string): Promise<void> {
  if (!vqr() || !id) return;
  const { ok } = await askForBallSessions(id, 'DELETE').catch((): CloudReply => ({}));
  if (ok !== true) return ballToast('warning', '删除失败，请重试');
  if (id === __ab.currentSessionId) newSession();
  ballToast('success', '已删除会话');
  loadSessionList();
}

function loadSession(id: string): Promise<void> {
  closeDrawers();
  return showSession(id);
}

async function showSession(id: string): Promise<void> {
  __ab.currentSessionId = id;
  clearBallPanel();
  __VQR_CHAT_MESSAGES_EL = __ab.messagesEl;
  syncBallTaskSession();
  if (typeof loadTaskHistory !== 'undefined') {
    currentConversation = ballConversation();
    await loadTaskHistory(id);
    return;
  }
  try {
    const { messages: stored = [] } = await askForBallSessions(id);
    if (id !== __ab.currentSessionId) return;
    if (stored.length === 0) return sayInBallPanel('（此对话暂无消息）');
    for (const { role, content } of stored) {
      if (role !== 'user') sayInBallPanel(content);
      else if (typeof addUserMessage !== 'undefined') addUserMessage(content, null, null);
    }
  } catch {
    sayInBallPanel('加载会话失败');
  }
}

/** The service may take its time: the drawers that the user has opened meanwhile stay open. */
async function resumeLastSession(): Promise<void> {
  if (!vqr()) return;
  const begun = __ab.currentSessionId;
  const { sessions = [] } = await askForBallSessions().catch((): CloudReply => ({}));
  // Who has asked something meanwhile, or gone to another conversation, stays there.
  if (begun !== __ab.currentSessionId || begun === __ab.config.lastSessionId) return;
  const last = sessions.find(({ session_id }) => session_id === __ab.config.lastSessionId) ?? sessions[0];
  if (last) await showSession(last.session_id);
  else sayInBallPanel('嗨，我是你的悬浮助手小企鹅 🐧 可以直接聊天，也能调用工具帮你做很多事。');
}

/** The panel was rebuilt while an answer was on its way: it lacks that answer until it is rebuilt again. */
let lacksBallAnswer = false;

/** Shows also what was asked in the quick box meanwhile. */
function refreshPanelOnOpen(): void {
  if (!vqr()) return;
  loadModels();
  lacksBallAnswer = __ab.running;
  if (__ab.running) ballToast('info', 'AI 正在回复中…');
  loadSession(__ab.currentSessionId ?? newSessionId());
}

function showMissingAnswer(session: string | null): void {
  if (lacksBallAnswer && session && session === __ab.currentSessionId) void showSession(session);
  lacksBallAnswer = false;
}
