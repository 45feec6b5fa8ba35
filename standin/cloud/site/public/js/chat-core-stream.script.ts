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

/** Where the page shows a conversation at this moment, if it does. */
const placeOf = (conversationId: string) =>
  currentConversation?.targetId === conversationId ? __VQR_CHAT_MESSAGES_EL : undefined;

/** Begins an answer that grows with each piece of text, also where its conversation is opened meanwhile. */
function beginAnswer(conversationId: string): (piece: string) => void {
  const bodies: HTMLElement[] = [];
  let text = '';
  return piece => {
    text += piece;
    const place = placeOf(conversationId);
    if (place && !bodies.some(body => place.contains(body))) bodies.push(appendMessage('ai', place));
    for (const body of bodies) body.innerHTML = renderMarkdown(text);
    if (place) smartScrollToBottom(place);
  };
}

async function showAnswer(response: Response, conversationId: string): Promise<void> {
  let write = beginAnswer(conversationId);
  for await (const event of readEvents<AnswerEvent>(response)) {
    if (event.type === 'session') {
      _taskIdToSession[conversationId] = event.id;
      _taskSessionId = event.id;
    } else if (event.type === 'execute') {
      await runTools(event, conversationId);
      write = beginAnswer(conversationId);
    } else {
      write(event.text);
    }
  }
}
