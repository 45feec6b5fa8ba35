// Reads an answer as it is written: one event a line.

type AnswerEvent =
  { type: 'session'; id: string } | { type: 'text'; text: string } | ({ type: 'execute' } & ToolRun);

function _onStreamReaderError(error: unknown, _streamKey: string): void {
  addAssistantMessage(`没有完成：${(error as Error).message}`);
  resetSendButton();
}

async function* readEvents<Event>(response: Response): AsyncGenerator<Event> {
  const reader = response.body!.pipeThrough(new TextDecoderStream()).getReader();
  let rest = '';
  const read = () => reader.read().catch(sayInstead('回答只传来了一部分'));
  for (let piece = await read(); !piece.done; piece = await read()) {
    const lines = (rest + piece.value).split('\n');
    rest = lines.pop()!;
    for (const line of lines) yield JSON.parse(line);
  }
}

/** Where the page shows a conversation at this moment, if it does. */
const placeOf = (conversationId: string) =>
  currentConversation?.targetId === conversationId ? __VQR_CHAT_MESSAGES_EL : undefined;

/** Where an answer appears, and how much of it stays there as it is. */
interface AnswerBody {
  element: HTMLElement;
  blocks: number;
  nodes: number;
}

/** Begins an answer that grows with each piece of text, also where its conversation is opened meanwhile. */
function beginAnswer(conversationId: string): (piece: string) => void {
  const bodies: AnswerBody[] = [];
  const draft = beginDraft();
  let frame = 0;
  const show = () => {
    frame = 0;
    const last = draft.renderLast();
    for (const body of bodies) showDraft(body, draft.blocks, last);
    const place = placeOf(conversationId);
    if (place) smartScrollToBottom(place);
  };
  return piece => {
    draft.add(piece);
    const place = placeOf(conversationId);
    if (place && !bodies.some(({ element }) => place.contains(element))) {
      bodies.push({ element: appendMessage('ai', place), blocks: 0, nodes: 0 });
    }
    frame ||= requestAnimationFrame(show);
  };
}

function showDraft(body: AnswerBody, blocks: string[], last: string): void {
  const { element } = body;
  if (body.blocks > blocks.length) body.blocks = body.nodes = 0;
  while (element.childNodes.length > body.nodes) element.lastChild!.remove();
  element.insertAdjacentHTML('beforeend', blocks.slice(body.blocks).join(''));
  body.blocks = blocks.length;
  body.nodes = element.childNodes.length;
  element.insertAdjacentHTML('beforeend', last);
}

/** A link's address may stand at the end of a text, and its name anywhere before it. */
const hasAddresses = ({ links }: { links: object }) => Object.keys(links).length > 0;

/** Formats a text that grows: each block once when it is complete, and only the last one again and again. */
function beginDraft() {
  const format = markdownFormat();
  /** As HTML. */
  const blocks: string[] = [];
  let text = '';
  let rest = '';

  function closeBlocks(): void {
    // As the format reads them, else a block would be taken for shorter than it is.
    rest = rest.replace(/\r\n|\r(?!$)/g, '\n');
    // Only a line that is complete tells to which block it belongs.
    const tokens = format.lexer(rest.slice(0, rest.lastIndexOf('\n') + 1));
    const last = tokens.findLastIndex(({ type }) => type !== 'space');
    if (last < 1 || hasAddresses(tokens)) return;
    const complete = tokens.slice(0, last);
    blocks.push(format.parser(complete));
    rest = rest.slice(complete.map(({ raw }) => raw).join('').length);
  }

  function renderLast(): string {
    closeBlocks();
    const tokens = format.lexer(rest);
    if (!hasAddresses(tokens) || rest === text) return format.parser(tokens);
    blocks.length = 0;
    rest = text;
    return renderMarkdown(text);
  }

  return {
    blocks,
    renderLast,
    add(piece: string): void {
      text += piece;
      rest += piece;
    },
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
