// Replaces the front end's question before a conversation is closed by a dialog that lists what closing erases.

interface Conversation {
  id: string;
  type: string;
  name: string;
}

// Globals of the front end's own scripts.
declare const conversations: Conversation[];
declare const removeConversation: ((id: string) => void) | undefined;
declare const confirmRemoveConversation: ((id: string) => void) | undefined;
declare function escapeHtml(text: string): string;

const KINDS: Record<string, { label: string; icon: string }> = {
  teacher: { label: 'AI分身对话', icon: '🤖' },
  pm: { label: '私信对话', icon: '✉️' },
  group: { label: '群聊', icon: '👥' },
  task: { label: '任务', icon: '📋' },
};
const OTHER_KIND = { label: '对话', icon: '💬' };

const byId = (id: string) => document.getElementById(id) as HTMLElement;
const modal = byId('confirmModal') as HTMLDialogElement;

/** Ends the handlers that the dialog's last opening added. */
let opening: AbortController | undefined;

function closeDialog(): void {
  opening?.abort();
  modal.close();
}

function showConfirmDialog(title?: string, body = '', onConfirm?: () => void, confirmText?: string): void {
  closeDialog();
  byId('confirmTitle').textContent = title || '确认操作';
  byId('confirmBody').innerHTML = body;
  byId('btnConfirmOk').textContent = confirmText || '确认关闭';

  opening = new AbortController();
  const { signal } = opening;
  for (const button of ['btnCancelConfirm', 'btnCloseConfirm']) {
    byId(button).addEventListener('click', closeDialog, { signal });
  }
  modal.addEventListener('cancel', closeDialog, { signal });
  modal.addEventListener('click', event => event.target === modal && closeDialog(), { signal });
  byId('btnConfirmOk').addEventListener(
    'click',
    () => {
      closeDialog();
      onConfirm?.();
    },
    { signal },
  );
  modal.showModal();
}

function describeClosing({ type, name }: Conversation): string {
  const { label, icon } = Object.hasOwn(KINDS, type) ? KINDS[type]! : OTHER_KIND;
  const erased = [`该${label}的<b>全部对话历史记录</b>`];
  if (type === 'task') erased.push('沙盒中的<b>运行时产物</b>（产出文件、截图、脚本等）');
  return `
    <div class="confirm-icon">${icon}</div>
    <h3>关闭「${escapeHtml(name)}」</h3>
    <p class="confirm-kind">${label}</p>
    <p>⚠ 此操作将清除以下数据：</p>
    <ul>${erased.map(item => `<li>${item}</li>`).join('')}</ul>
    <p class="confirm-warning">以上数据均不可恢复。如有重要产出物，请先<b>手动保存到其他位置</b>。</p>`;
}

// The front end's own functions, before they are replaced below.
const remove = typeof removeConversation === 'function' ? removeConversation : undefined;
const removeAfterOldQuestion =
  typeof confirmRemoveConversation === 'function' ? confirmRemoveConversation : undefined;

Object.assign(window, {
  showConfirmDialog,
  confirmRemoveConversation(id: string) {
    const conversation = conversations.find(candidate => candidate.id === id);
    if (!conversation) return;
    const close = remove ?? removeAfterOldQuestion;
    showConfirmDialog('关闭对话', describeClosing(conversation), () => close?.(id));
  },
});
