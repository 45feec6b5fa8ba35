// Reads an answer as it is written: one event a line.

type AnswerEvent =
  { type: 'session'; id: string } | { type: 'text'; text: string } | ({ type: 'execute' } & ToolRun);

function _onStreamReaderError(error: unknown, _streamKey: string): void {
  addAssistantMessage(`连接中断：${(error as Error).message}`);
  resetSendButton();
}

async function* readEvents<Event>(response: Response): AsyncGenerator<Event> {
  const reader = response.body!.pipeThrough(new TextDecoderStream()).getReader();
  let rest = '';
  for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
    const lines = (rest + piece.value).split('\n');
    rest = lines.pop()!;
    for (const line of lines) yield JSON.parse(line);
  }
}

/** Finds where an answer goes: below its question, or out of sight while that place shows another conversation. */
function answerPlace(conversationId: string): () => HTMLElement {
  const target = __VQR_CHAT_MESSAGES_EL;
  return () => {
    const isElsewhere = target === __VQR_CHAT_MESSAGES_EL && currentConversation?.targetId !== conversationId;
    return isElsewhere ? document.createElement('div') : target;
  };
}

/** Begins a message that grows with each piece of text. */
function beginAnswer(place: () => HTMLElement): (piece: string) => void {
  let body: HTMLElement | undefined;
  let text = '';
  return piece => {
    // Who comes back to the conversation finds its history rebuilt, without the answer.
    if (!body?.isConnected) body = appendMessage('ai', place());
    text += piece;
    body.innerHTML = renderMarkdown(text);
    smartScrollToBottom(place());
  };
}

async function showAnswer(response: Response, conversationId: string): Promise<void> {
  const place = answerPlace(conversationId);
  let write = beginAnswer(place);
  for await (const event of readEvents<AnswerEvent>(response)) {
    if (event.type === 'session') {
      _taskIdToSession[conversationId] = event.id;
      _taskSessionId = event.id;
    } else if (event.type === 'execute') {
      await runTools(event, conversationId, place());
      write = beginAnswer(place);
    } else {
      write(event.text);
    }
  }
}
