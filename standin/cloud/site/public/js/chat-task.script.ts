// The history of a task conversation, as the cloud keeps it.

interface StoredMessage {
  role: 'user' | 'assistant' | 'tool';
  content: string;
  params?: Record<string, unknown>;
}

async function loadTaskHistory(id: string): Promise<void> {
  const target = __VQR_CHAT_MESSAGES_EL;
  const response = await fetch(`${API}/api/desktop/ball-sessions/${encodeURIComponent(id)}`, {
    headers: { Authorization: `Bearer ${token}` },
  });
  const { messages: stored = [] } = (await response.json()) as { messages?: StoredMessage[] };
  // Another conversation may have been opened meanwhile.
  if (currentConversation?.targetId !== id) return;
  target.replaceChildren();
  for (const { role, content, params = {} } of stored) {
    if (role === 'tool') showToolStep(content, params, '✓', target);
    else if (role === 'user') appendMessage('user', target).textContent = content;
    else appendMessage('ai', target).innerHTML = renderMarkdown(content);
  }
  target.scrollTop = target.scrollHeight;
}
