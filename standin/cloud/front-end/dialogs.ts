// The page's own message boxes. The desktop program opens them too: a native box would take the caret from the page.
import { create } from './dom';

interface DialogOptions {
  title?: string;
  okText?: string;
  /** Without it there is nothing to refuse. */
  cancelText?: string;
}

/** Answers whether the user agreed. */
function ask(
  message: string,
  { title = '提示', okText = '确定', cancelText }: DialogOptions,
): Promise<boolean> {
  const agree = create('button', { value: 'ok', className: 'primary', autofocus: true }, okText);
  const form = create(
    'form',
    { method: 'dialog' },
    create('h3', {}, title),
    create('p', {}, message),
    create('footer', {}, cancelText && create('button', {}, cancelText), agree),
  );
  const box = create('dialog', { className: 'message-box' }, form);
  document.body.append(box);
  box.showModal();
  return new Promise(resolve => {
    box.onclose = () => {
      box.remove();
      resolve(box.returnValue === 'ok');
    };
  });
}

export const VQDialog = {
  alert: (message: string, options: DialogOptions = {}) => ask(message, options),
  confirm: (message: string, options: DialogOptions = {}) => ask(message, { cancelText: '取消', ...options }),
};

Object.assign(window, { VQDialog });
