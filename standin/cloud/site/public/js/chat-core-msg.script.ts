// Single messages.

/** An empty message of this role at the end of the target; answers the element for its text. */
function appendMessage(role: 'user' | 'ai', target = __VQR_CHAT_MESSAGES_EL): HTMLElement {
  const body = document.createElement('div');
  body.className = 'rendered-md';
  const message = document.createElement('div');
  message.className = `message ${role}`;
  message.append(body);
  target.append(message);
  return body;
}

function addUserMessage(text: string, _teacher: null, attachments: { data?: string }[] | null): void {
  const body = appendMessage('user');
  body.textContent = text;
  for (const { data } of attachments ?? []) {
    if (data) body.append(Object.assign(new Image(), { src: data }));
  }
  smartScrollToBottom(__VQR_CHAT_MESSAGES_EL);
}

function addAssistantMessage(text: string): void {
  appendMessage('ai').innerHTML = renderMarkdown(text);
  smartScrollToBottom(__VQR_CHAT_MESSAGES_EL);
}
