// The ball's chat: points the front end's chat engine at the ball's own elements, sends, and stops.

const ENGINE_MISSING = '主链路未加载，请重跑启动调试模式.bat';

let isEngineWrapped = false;

/** The engine looks these up at every call: the ball hears of the end of a run, of its failure and of each rendering. */
function wrapEngine(): void {
  if (isEngineWrapped) return;
  isEngineWrapped = true;
  if (typeof resetSendButton !== 'undefined') {
    const reset = resetSendButton;
    resetSendButton = () => {
      reset();
      finalizeRun();
    };
  }
  if (typeof _onStreamReaderError !== 'undefined') {
    const handle = _onStreamReaderError;
    _onStreamReaderError = (error, streamKey) => {
      // The engine's own handling ends the run.
      const wasRunning = __ab.running;
      try {
        handle(error, streamKey);
      } catch {}
      if (wasRunning) notifyCancel(__ab.currentSessionId);
    };
  }
  if (typeof smartScrollToBottom !== 'undefined') {
    const scroll = smartScrollToBottom;
    smartScrollToBottom = container => {
      scroll(container);
      if (container === __ab.bubblesEl && !__ab.bubblesEl.hidden) fitBubbleBounds();
    };
  }
}

async function takeLogin(): Promise<void> {
  try {
    const info = await vqr()?.getApiInfo?.();
    API ||= info?.apiBase ?? '';
    token ||= info?.token ?? '';
    if (info?.user) user = info.user;
  } catch {}
}

/** Where the engine renders, reads and shows that it runs. */
function pointEngineAt(target: HTMLElement, input: HTMLElement, button: HTMLElement): void {
  __VQR_CHAT_MESSAGES_EL = target;
  __VQR_MSG_INPUT_EL = input;
  __VQR_SEND_BTN_EL = button;
  __VQR_SCROLL_BTN_EL = null;
  if (typeof initChatScrollListener !== 'undefined') initChatScrollListener();
}

function initMainChainAdapter(): void {
  pointEngineAt(__ab.messagesEl, __ab.inputEl, __ab.sendBtn);
  currentConversation = ballConversation();
  currentTeacher = null;
  takeLogin();
  _attachments = __ab.attachments;
  _clearAttachments = () => {
    __ab.attachments.length = 0;
    _attachments = __ab.attachments;
    renderImgPreview();
  };
  // The history lives on the cloud service alone.
  _saveMsgCache = () => {};
  _invalidateMsgCache = () => {};
  _getActiveSandbox = () => (__ab.config.workDir ? { level: 'normal', path: __ab.config.workDir } : null);
  if (typeof ensureEnvSnapshot === 'undefined') ensureEnvSnapshot = async () => ({});
  wrapEngine();
}

/** An old choice may be offered no more; a local model may only be missing from the list. */
function _ballResolveModel(): string {
  const { modelSelect, availableModels } = __ab;
  if (!modelSelect.value) modelSelect.value = ballStored('llm_model');
  const id = modelSelect.value || ballStored('llm_model') || (modelSelect.options[0]?.value ?? '');
  modelSelect.value = id;
  if (!id || isLocalModel(id) || availableModels.some(model => model.id === id)) return id;
  console.warn(`[VQR-ball] 模型 ${id} 不在列表，自动回退第一个有效云端模型`);
  const valid = availableModels.find(model => !isLocalModel(model.id));
  if (!valid) return id;
  modelSelect.value = valid.id;
  return valid.id;
}

const orNull = <Item extends object>(list: Item[]) => (list.length > 0 ? list : null);

const forLocalModel = (attachments: BallAttachment[]) =>
  orNull(
    attachments.map(({ name, size, mime, source, data, fileId, textContent, localPath }) => ({
      name,
      size,
      mime,
      source,
      data: data || null,
      fileId: fileId || null,
      textContent: textContent || false,
      localPath: localPath || null,
    })),
  );

function showRunning(button: HTMLElement, isRunning: boolean): void {
  button.textContent = isRunning ? '■' : '➤';
  button.classList.toggle('stop', isRunning);
}

function setBallRunning(isRunning: boolean): void {
  __ab.running = isRunning;
  window.__ballRunning = isRunning;
}

/** Only after the engine's send call: it may reset inside, which would end the new run at once. */
function enterRun(button: HTMLElement): void {
  setBallRunning(true);
  ballUI.setPetState('working');
  showRunning(button, true);
}

/** The next message belongs to the current session, also after a restart. */
function useCurrentSession(): void {
  currentConversation = ballConversation();
  persistConfig();
}

/**
 * Gives a question to the engine; false when that is missing. What is meant for a model on this machine never goes to
 * the cloud instead, and only the panel shows the question by itself.
 */
function handOver(text: string, model: string, attachments: BallAttachment[], isInPanel: boolean): boolean {
  if (isLocalModel(model) && window.vqrDesktop) {
    if (typeof sendLocalModelMessage === 'undefined') return false;
    if (isInPanel && typeof addUserMessage !== 'undefined')
      addUserMessage(text, null, orNull([...attachments]));
    sendLocalModelMessage(model, text, forLocalModel(attachments));
    return true;
  }
  if (typeof sendTaskMessage === 'undefined') return false;
  // The engine keeps what it is given, and the ball empties its own list.
  sendTaskMessage(text, orNull([...attachments]), { skipButton: true, model });
  return true;
}

function send() {
  if (__ab.running) {
    stopRun();
    ballToast('warning', '已停止当前回复，可重新输入发送');
    return;
  }
  const text = __ab.inputEl.value.trim();
  if ((!text && __ab.attachments.length === 0) || !vqr()) return;
  const model = _ballResolveModel();
  if (!model) return sayInPanel('请先在上方选择一个模型。');

  __ab.inputEl.value = '';
  initMainChainAdapter();
  // Who reads older messages is not pulled down.
  _autoScroll = typeof isNearBottom === 'undefined' || isNearBottom(__ab.messagesEl);
  useCurrentSession();

  if (!handOver(text, model, __ab.attachments, true)) return sayInPanel(ENGINE_MISSING);
  _clearAttachments();
  enterRun(__ab.sendBtn);
}

function submitQuick(): void {
  const text = __ab.quickInput.value.trim();
  if (!text && __ab.quickAttachments.length === 0) return;
  __ab.quickInput.value = '';
  quickChat(text);
}

function quickChat(text: string) {
  if (__ab.running) return stopRun();
  __ab.bubblesEl.replaceChildren();
  const model = _ballResolveModel();
  showBubbles();
  const refuse = (reason: string) => {
    addBubble('ai', reason);
    finishBubble();
  };
  if (!model) return refuse('请先在设置里选择一个模型。');

  initMainChainAdapter();
  pointEngineAt(__ab.bubblesEl, __ab.quickInput, __ab.quickSend);
  _autoScroll = true;
  useCurrentSession();

  if (!handOver(text, model, __ab.quickAttachments, false)) return refuse(ENGINE_MISSING);
  clearQuickAttachments();
  enterRun(__ab.quickSend);
}

function stopRun(): void {
  if (!__ab.running) return;
  if (typeof stopStreaming !== 'undefined') stopStreaming();
  notifyCancel(__ab.currentSessionId);
  // Every tool run of the program, the main window's too.
  window.vqrDesktop?.cancelExecuteTool?.('*').catch(() => {});
  finalizeRun();
}

function finalizeRun(): void {
  if (!__ab.running) return;
  setBallRunning(false);
  ballUI.setPetState('done');
  showRunning(__ab.sendBtn, false);
  showRunning(__ab.quickSend, false);
  __ab.sendBtn.disabled = false;
  loadSessionList();
}

async function notifyCancel(sessionId: string | null): Promise<void> {
  if (!sessionId || !vqr()) return;
  const headers = { 'Content-Type': 'application/json' };
  const body = JSON.stringify({ session_id: sessionId });
  await ballRequest('/api/desktop/cancel-task', { method: 'POST', headers, body }).catch(() => {});
}

function bindQuick(): void {
  const act = () => (__ab.running ? stopRun() : submitQuick());
  __ab.quickInput.addEventListener('keydown', event => {
    // Enter also picks a word in an input method.
    if (event.key !== 'Enter' || event.isComposing) return;
    event.preventDefault();
    act();
  });
  __ab.quickSend.addEventListener('click', act);
}
