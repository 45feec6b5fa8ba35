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

/** Asks for an answer and has it shown, or says `silence` when nobody answers. A page shows one at a time. */
async function streamAnswer(
  address: string,
  { silence, ...request }: { headers?: HeadersInit; body: object; silence: string },
  show: (response: Response) => Promise<void>,
): Promise<void> {
  if (stream) stopStreaming();
  const own = new AbortController();
  stream = own;
  const id = currentConversation!.targetId;
  try {
    const body = JSON.stringify(request.body);
    const answering = fetch(address, { ...request, method: 'POST', body, signal: own.signal });
    const response = await answering.catch(sayInstead(silence));
    if (!response.ok) throw new Error(`状态 ${response.status}`);
    await show(response);
    if (stream === own) resetSendButton();
  } catch (error) {
    // Who stopped it has reset everything already.
    if (!own.signal.aborted) _onStreamReaderError(error, id);
  }
}

interface SendOptions {
  skipButton: true;
  model: string;
}

function sendTaskMessage(
  text: string,
  attachments: { data?: string }[] | null,
  { model }: SendOptions,
): Promise<void> {
  const id = currentConversation!.targetId;
  addUserMessage(text, null, attachments);
  const headers = { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` };
  const workdir = workFolder();
  const body = { session_id: id, server_session: _taskSessionId, text, attachments, model, workdir };
  return streamAnswer(`${API}/api/desktop/task-chat`, { headers, body, silence: CLOUD_IS_AWAY }, response =>
    showAnswer(response, id),
  );
}
