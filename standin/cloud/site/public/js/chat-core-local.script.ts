// Talks with a model that runs on this machine: the cloud hears nothing of it.

interface LocalMessage {
  role: 'user' | 'assistant';
  content: string;
  images?: string[];
}

type LocalPiece = { message?: { content: string }; error?: string };

/** By the conversation, for as long as the page lives. */
const localMessages: Record<string, LocalMessage[]> = {};

function sendLocalModelMessage(
  modelId: string,
  text: string,
  attachments: { data: string | null }[] | null,
): Promise<void> {
  const id = currentConversation!.targetId;
  localMessages[id] ??= [];
  const said = localMessages[id];
  const images = attachments?.flatMap(({ data }) => data?.split(',')[1] ?? []);
  said.push({ role: 'user', content: text, ...(images && { images }) });
  const body = { model: modelId.replace('local:', ''), messages: said };
  const write = beginAnswer(id);
  return streamAnswer(
    'http://127.0.0.1:11434/api/chat',
    { body, silence: '这台电脑上的 Ollama 没有响应' },
    async response => {
      let answer = '';
      for await (const { message, error } of readEvents<LocalPiece>(response)) {
        if (error) throw new Error(error);
        if (!message) continue;
        answer += message.content;
        write(message.content);
      }
      said.push({ role: 'assistant', content: answer });
    },
  );
}
