// A short word at the top of the page, which goes by itself.

const TOAST_MS = 2600;
const TOAST_COLOURS = { warning: '#ffd08a', success: '#8fe3b6', info: '#b9c6ff', error: '#ff9d9d' };

function showToast(kind: keyof typeof TOAST_COLOURS, text: string): void {
  const toast = document.createElement('div');
  toast.className = 'toast';
  toast.role = 'status';
  toast.textContent = text;
  toast.style.cssText = `position: fixed; top: 52px; left: 50%; z-index: 9; translate: -50%; padding: 6px 14px;
    border-radius: 16px; background: #10111bf2; color: ${TOAST_COLOURS[kind]}; width: max-content; max-width: 90%;
    overflow-wrap: anywhere`;
  document.body.append(toast);
  setTimeout(() => toast.remove(), TOAST_MS);
}
