// The history of a task conversation: as the cloud keeps it, and what was said to models of this machine.

interface StoredMessage {
  role: 'user' | 'assistant' | 'tool';
  content: string;
  params?: Record<string, unknown>;
  success?: boolean;
}

async function fetchTaskHistory(id: string): Promise<StoredMessage[]> {
  const response = await fetch(`${API}/api/desktop/ball-sessions/${encodeURIComponent(id)}`, {
    headers: { Authorization: `Bearer ${token}` },
  }).catch(sayInstead(CLOUD_IS_AWAY));
  if (!response.ok) throw new Error(`状态 ${response.status}`);
  const { messages = [] } = (await response.json()) as { messages?: StoredMessage[] };
  return messages;
}

async function loadTaskHistory(id: string): Promise<void> {
  const target = __VQR_CHAT_MESSAGES_EL;
  const say = (content: string): StoredMessage[] => [{ role: 'assistant', content }];
  const stored = await fetchTaskHistory(id).catch(({ message }) => say(`历史消息没有取到：${message}`));
  // Another conversation may have been opened meanwhile.
  if (currentConversation?.targetId !== id) return;
  const messages = [...stored, ...(localMessages[id] ?? [])];
  target.replaceChildren();
  for (const message of messages.length > 0 ? messages : say('有什么可以帮你的？')) {
    showStoredMessage(message, target);
  }
  target.scrollTop = target.scrollHeight;
}

function showStoredMessage(
  { role, content, params = {}, success }: StoredMessage,
  target: HTMLElement,
): void {
  if (role === 'tool') showToolStep(content, params, success ? '✓' : '✕', target);
  else if (role === 'user') appendMessage('user', target).textContent = content;
  else appendMessage('ai', target).innerHTML = renderMarkdown(content);
}
