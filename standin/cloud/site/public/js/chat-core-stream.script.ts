// Reads an answer as it is written: one event a line.

type AnswerEvent =
  { type: 'session'; id: string } | { type: 'text'; text: string } | ({ type: 'execute' } & ToolRun);

function _onStreamReaderError(error: unknown, _streamKey: string): void {
  addAssistantMessage(`连接中断：${(error as Error).message}`);
  resetSendButton();
}

async function* readEvents(response: Response): AsyncGenerator<AnswerEvent> {
  const reader = response.body!.pipeThrough(new TextDecoderStream()).getReader();
  let rest = '';
  for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
    const lines = (rest + piece.value).split('\n');
    rest = lines.pop()!;
    for (const line of lines) yield JSON.parse(line);
  }
}

/** Renders into the target that was set when the question was sent. */
async function showAnswer(response: Response, conversationId: string): Promise<void> {
  const target = __VQR_CHAT_MESSAGES_EL;
  let body: HTMLElement | undefined;
  let text = '';
  for await (const event of readEvents(response)) {
    if (event.type === 'session') {
      _taskIdToSession[conversationId] = event.id;
      _taskSessionId = event.id;
    } else if (event.type === 'execute') {
      body = undefined;
      text = '';
      await runTools(event, conversationId, target);
    } else {
      body ??= appendMessage('ai', target);
      text += event.text;
      body.innerHTML = renderMarkdown(text);
    }
    smartScrollToBottom(target);
  }
  messages.push({ role: 'assistant', content: text });
}
