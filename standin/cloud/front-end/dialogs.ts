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
  message: string | HTMLElement,
  { title = '提示', okText = '确定', cancelText }: DialogOptions,
): Promise<boolean> {
  const agree = create('button', { value: 'ok', className: 'primary', autofocus: true }, okText);
  const form = create(
    'form',
    { method: 'dialog' },
    create('h3', {}, title),
    typeof message === 'string' ? create('p', {}, message) : message,
    create('footer', {}, cancelText && create('button', { formNoValidate: true }, cancelText), agree),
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

/** Answers the texts in the order of their labels; nothing when the user changed their mind. */
export async function askFor(title: string, ...labels: string[]): Promise<string[] | undefined> {
  /** Shift adds a line. */
  const onkeydown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    fields[0]!.form!.querySelector<HTMLElement>('.primary')!.click();
  };
  const fields = labels.map((_label, index) =>
    create('textarea', { rows: 1, required: index === 0, autofocus: index === 0, onkeydown }),
  );
  const rows = labels.map((label, index) => create('label', {}, create('span', {}, label), fields[index]));
  const isAgreed = await ask(create('div', { className: 'fields' }, ...rows), { title, cancelText: '取消' });
  return isAgreed ? fields.map(({ value }) => value.trim()) : undefined;
}

export const VQDialog = {
  alert: (message: string, options: DialogOptions = {}) => ask(message, options),
  confirm: (message: string, options: DialogOptions = {}) => ask(message, { cancelText: '取消', ...options }),
};

Object.assign(window, { VQDialog });
