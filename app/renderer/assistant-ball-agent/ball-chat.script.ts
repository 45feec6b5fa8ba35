// The ball's chat: points the front end's chat engine at the ball's own elements, sends, and stops.

const AB_ENGINE_MISSING = '主链路未加载，请重跑启动调试模式.bat';

let isBallEngineWrapped = false;
/** The one that is being answered: the user may have opened another since. */
let ballRunSession: string | null = null;

/** The engine looks these up at every call: the ball hears of the end of a run, of its failure and of each rendering. */
function wrapBallEngine(): void {
  if (isBallEngineWrapped) return;
  isBallEngineWrapped = true;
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
      if (wasRunning) notifyCancel(ballRunSession);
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

/** The engine speaks for whoever is logged in at the main window, which may change while the ball is there. */
async function takeBallLogin() {
  const info = await vqr()
    ?.getApiInfo?.()
    .catch(() => undefined);
  // Without a login that window may show anything, an error page too.
  if (info?.token) {
    API = info.apiBase;
    token = info.token;
    user = info.user;
  }
  return info;
}

/** Where the engine renders, reads and shows that it runs. */
function pointEngineAtBall(target: HTMLElement, input: HTMLElement, button: HTMLElement): void {
  __VQR_CHAT_MESSAGES_EL = target;
  __VQR_MSG_INPUT_EL = input;
  __VQR_SEND_BTN_EL = button;
  __VQR_SCROLL_BTN_EL = null;
  if (typeof initChatScrollListener !== 'undefined') initChatScrollListener();
}

function initMainChainAdapter(): void {
  pointEngineAtBall(__ab.messagesEl, __ab.inputEl, __ab.sendBtn);
  currentConversation = ballConversation();
  currentTeacher = null;
  takeBallLogin();
  _attachments = __ab.attachments;
  _clearAttachments = () => {
    __ab.attachments.length = 0;
    renderImgPreview();
  };
  // The history lives on the cloud service alone.
  _saveMsgCache = () => {};
  _invalidateMsgCache = () => {};
  _getActiveSandbox = () => (__ab.config.workDir ? { level: 'normal', path: __ab.config.workDir } : null);
  if (typeof ensureEnvSnapshot === 'undefined') ensureEnvSnapshot = async () => ({});
  wrapBallEngine();
}

/** An old choice may be offered no more; a local model may only be missing from the list. */
function _ballResolveModel(): string {
  const { modelSelect, availableModels } = __ab;
  const id = modelSelect.value || ballStored('llm_model') || (modelSelect.options[0]?.value ?? '');
  modelSelect.value = id;
  if (!id || isBallLocal(id) || availableModels.some(model => model.id === id)) return id;
  console.warn(`[VQR-ball] 模型 ${id} 不在列表，自动回退第一个有效云端模型`);
  const valid = availableModels.find(model => !isBallLocal(model.id));
  if (!valid) return id;
  modelSelect.value = valid.id;
  return valid.id;
}

const ballOrNull = <Item extends object>(list: Item[]) => (list.length > 0 ? list : null);

const ballForLocalModel = (attachments: BallAttachment[]) =>
  ballOrNull(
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

function showBallRunning(button: HTMLElement, isRunning: boolean): void {
  button.textContent = isRunning ? '■' : '➤';
  button.classList.toggle('stop', isRunning);
}

function setBallRunning(isRunning: boolean): void {
  __ab.running = isRunning;
  window.__ballRunning = isRunning;
}

/** Only after the engine's send call: it may reset inside, which would end the new run at once. */
function enterBallRun(button: HTMLElement): void {
  setBallRunning(true);
  ballRunSession = __ab.currentSessionId;
  ballUI.setPetState('working');
  showBallRunning(button, true);
}

/** The next message belongs to the current session, also after a restart. */
function useBallSession(): void {
  currentConversation = ballConversation();
  persistConfig();
}

/**
 * Gives a question to the engine; false when that is missing. What is meant for a model on this machine never goes to
 * the cloud instead, and only the panel shows the question by itself.
 */
function handBallQuestion(
  text: string,
  model: string,
  attachments: BallAttachment[],
  isInPanel: boolean,
): boolean {
  if (isBallLocal(model) && window.vqrDesktop) {
    if (typeof sendLocalModelMessage === 'undefined') return false;
    try {
      if (isInPanel) addUserMessage?.(text, null, ballOrNull([...attachments]));
    } catch {
      // What can't be shown is asked all the same.
    }
    sendLocalModelMessage(model, text, ballForLocalModel(attachments));
    return true;
  }
  if (typeof sendTaskMessage === 'undefined') return false;
  // The engine keeps what it is given, and the ball empties its own list.
  sendTaskMessage(text, ballOrNull([...attachments]), { skipButton: true, model });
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
  if (!model) return sayInBallPanel('请先在上方选择一个模型。');

  __ab.inputEl.value = '';
  initMainChainAdapter();
  // Who reads older messages is not pulled down.
  _autoScroll = typeof isNearBottom === 'undefined' || isNearBottom(__ab.messagesEl);
  useBallSession();

  if (!handBallQuestion(text, model, __ab.attachments, true)) return sayInBallPanel(AB_ENGINE_MISSING);
  _clearAttachments();
  enterBallRun(__ab.sendBtn);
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
  pointEngineAtBall(__ab.bubblesEl, __ab.quickInput, __ab.quickSend);
  _autoScroll = true;
  useBallSession();

  if (!handBallQuestion(text, model, __ab.quickAttachments, false)) return refuse(AB_ENGINE_MISSING);
  clearQuickAttachments();
  enterBallRun(__ab.quickSend);
}

function stopRun(): void {
  if (!__ab.running) return;
  lacksBallAnswer = false;
  if (typeof stopStreaming !== 'undefined') stopStreaming();
  notifyCancel(ballRunSession);
  // Every tool run of the program, the main window's too.
  window.vqrDesktop?.cancelExecuteTool?.('*').catch(() => {});
  finalizeRun();
}

function finalizeRun(): void {
  if (!__ab.running) return;
  setBallRunning(false);
  ballUI.setPetState('done');
  showBallRunning(__ab.sendBtn, false);
  showBallRunning(__ab.quickSend, false);
  __ab.sendBtn.disabled = false;
  loadSessionList();
  showMissingAnswer(ballRunSession);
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
