// The answers above the quick-ask box, whose window grows with them, and the images that go with a question.

const AB_BUBBLES_BOTTOM = 128;
const AB_BUBBLES_HEIGHT = 440;
const AB_BUBBLES_MARGIN = 24;
const AB_TALLEST = 600;
const AB_QUICK_BOTTOM = 76;
const AB_QUICK_HEIGHT = 136;

const ballShowsAnswers = () => !__ab.bubblesEl.hidden && __ab.bubblesEl.childElementCount > 0;

function fitBubbleBounds(): void {
  if (!ballShowsAnswers() || ballUI.isPanelOpen()) return;
  const content = Math.min(__ab.bubblesEl.scrollHeight, AB_BUBBLES_HEIGHT);
  const wanted = Math.min(
    AB_TALLEST,
    Math.max(__ab.BUBBLE_H, AB_BUBBLES_BOTTOM + content + AB_BUBBLES_MARGIN),
  );
  const current = ballUI.height();
  // An answer that is being written must not make the window tremble.
  const target = __ab.running ? Math.max(wanted, current) : wanted;
  if (target === current) return;
  __ab._lastFitH = target;
  if (__ab.running) {
    __ab._fitRaf ||= requestAnimationFrame(growBallWindow);
    return;
  }
  // A step that still waits would begin at the old height again.
  cancelAnimationFrame(__ab._fitRaf);
  __ab._fitRaf = 0;
  ballUI.setSize(__ab.BUBBLE_W, target);
}

// Pictures load after the text around them, and the user may unfold a part.
new ResizeObserver(() => {
  if (ballUI.isQuickOpen()) fitBubbleBounds();
}).observe(__ab.bubblesEl);

/** Two pixels a frame near the target, up to twelve when the window lags far behind. */
function growBallWindow(): void {
  __ab._fitRaf = 0;
  const target = __ab._lastFitH;
  const current = ballUI.height();
  // The panel, and the ball by itself, have sizes of their own.
  const isElsewhere = ballUI.isPanelOpen() || !(__ab.running || ballUI.isQuickOpen());
  if (__ab.bubblesEl.hidden || isElsewhere || !target || current === target) return;
  const gap = Math.abs(target - current);
  const step = Math.min(gap, gap > 100 ? Math.min(12, Math.ceil(gap / 12)) : 2);
  const height = target > current ? current + step : current - step;
  ballUI.setSize(__ab.BUBBLE_W, height);
  if (height !== target) __ab._fitRaf = requestAnimationFrame(growBallWindow);
}

function showBubbles(): void {
  __ab.bubblesEl.hidden = false;
  __ab._lastFitH = 0;
  ballUI.setBubbleOpen(true);
  ballUI.setSize(__ab.BUBBLE_W, __ab.BUBBLE_H);
}

/** Ends a question that did not reach the engine. */
function finishBubble(): void {
  setBallRunning(false);
  ballUI.setPetState('done');
  showBallRunning(__ab.quickSend, false);
  ballUI.setBubbleOpen(false);
  ballUI.showQuick();
  fitBubbleBounds();
}

/** By the engine where that can, else by the ball itself. */
function renderBallBubble(role: 'user' | 'ai', text: string) {
  if (role !== 'user' && typeof addAssistantMessage !== 'undefined') {
    try {
      __VQR_CHAT_MESSAGES_EL = __ab.bubblesEl;
      return addAssistantMessage(text);
    } catch {}
  }
  const item = abCreate('div', { className: `ab-bubble-item ${role} rendered-md` }, text);
  try {
    if (typeof renderMarkdown !== 'undefined') item.innerHTML = renderMarkdown(text);
  } catch {}
  __ab.bubblesEl.append(abCreate('div', { className: `ab-bubble-row ${role}` }, item));
}

function addBubble(role: 'user' | 'ai', text: string): void {
  renderBallBubble(role, text);
  __ab.bubblesEl.scrollTop = __ab.bubblesEl.scrollHeight;
  trimBubbles();
  fitBubbleBounds();
}

function trimBubbles(): void {
  while (__ab.bubblesEl.childElementCount > __ab.BUBBLE_MAX_ROWS) __ab.bubblesEl.firstElementChild!.remove();
}

function refreshQuickBounds() {
  if (!ballUI.isQuickOpen()) return;
  if (ballShowsAnswers()) return fitBubbleBounds();
  const height =
    __ab.quickAttachments.length > 0
      ? Math.ceil(AB_QUICK_BOTTOM + __ab.quickWrap.getBoundingClientRect().height + 8)
      : AB_QUICK_HEIGHT;
  ballUI.setSize(__ab.BUBBLE_W, height);
}

/** One small picture for each attachment, with a button that takes it out of the list. */
const ballPills = (attachments: BallAttachment[], redraw: () => void) =>
  attachments.map(attachment => {
    const remove = () => {
      attachments.splice(attachments.indexOf(attachment), 1);
      redraw();
    };
    return abCreate(
      'span',
      { className: 'ab-quick-pill' },
      abCreate('img', { src: attachment.data, alt: attachment.name }),
      abCreate('button', { type: 'button', title: '移除', onclick: remove }, '✕'),
    );
  });

function renderQuickPills(): void {
  __ab.quickPills.replaceChildren(...ballPills(__ab.quickAttachments, renderQuickPills));
  refreshQuickBounds();
}

function clearQuickAttachments(): void {
  __ab.quickAttachments = [];
  renderQuickPills();
}

function readBallImage(file: File, take: (data: string) => void): void {
  const reader = new FileReader();
  reader.onload = () => take(reader.result as string);
  reader.readAsDataURL(file);
}

function bindQuickPaste(): void {
  __ab.quickInput.addEventListener('paste', event => {
    const images = [...(event.clipboardData?.items ?? [])]
      .filter(({ kind, type }) => kind === 'file' && type.startsWith('image/'))
      .map(item => item.getAsFile())
      .filter(file => file !== null);
    if (images.length === 0) return;
    event.preventDefault();
    for (const file of images) {
      const name = file.name || `pasted.${file.type.split('/')[1] || 'png'}`;
      readBallImage(file, data => {
        __ab.quickAttachments.push({ source: 'inline', data, mime: file.type, name });
        renderQuickPills();
      });
    }
  });
}

function bindImgBtn(): void {
  const chooser = abCreate('input', { type: 'file', accept: 'image/*', multiple: true });
  chooser.addEventListener('change', () => {
    for (const file of chooser.files ?? []) {
      const { type: mime, name, size } = file;
      readBallImage(file, data => {
        __ab.attachments.push({ source: 'upload', data, mime, name, size });
        renderImgPreview();
      });
    }
    // The same image can be chosen again.
    chooser.value = '';
  });
  __ab.imgBtn.addEventListener('click', () => chooser.click());
}

function renderImgPreview(): void {
  _attachments = __ab.attachments;
  __ab.imgPreview.hidden = __ab.attachments.length === 0;
  __ab.imgPreview.replaceChildren(...ballPills(__ab.attachments, renderImgPreview));
}
