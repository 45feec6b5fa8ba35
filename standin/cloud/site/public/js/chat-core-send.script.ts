// Sends a question in task mode, and stops its answer.

let stream: AbortController | null = null;

/** The page that loads the scripts adds what it does at the end of an answer. */
function resetSendButton(): void {
  stream = null;
}

function stopStreaming(): void {
  stream?.abort();
  resetSendButton();
}

interface SendOptions {
  skipButton: true;
  model: string;
}

async function sendTaskMessage(
  text: string,
  attachments: { data?: string }[] | null,
  { model }: SendOptions,
) {
  if (stream) stopStreaming();
  const own = new AbortController();
  stream = own;
  const id = currentConversation!.targetId;
  addUserMessage(text, null, attachments);
  try {
    const response = await fetch(`${API}/api/desktop/task-chat`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
      body: JSON.stringify({ session_id: id, server_session: _taskSessionId, text, attachments, model }),
      signal: own.signal,
    });
    if (!response.ok) throw new Error(`状态 ${response.status}`);
    await showAnswer(response, id);
    if (stream === own) resetSendButton();
  } catch (error) {
    // Who stopped it has reset everything already.
    if (!own.signal.aborted) _onStreamReaderError(error, id);
  }
}
