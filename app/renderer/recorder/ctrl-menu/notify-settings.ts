// What to tell the AI when the awaited element shows up.
import { create } from '../elements';
import { icon } from '../icons';
import { createItem, finish, type KeyListener, show } from './menu';

/**
 * Builds the form that collects an instruction, one kind of attachment and a stop flag, and sends
 * them as one answer through finish. Keys reach it in two ways, by the window's own keydown
 * listener and by the listener returned to the caller, and both end in press. They share
 * isComposing, so that no key confirms or cancels while an input method is composing text.
 */
const HINT = '填好点确定(Enter/Ctrl) · Esc 取消整步';

const ATTACHMENTS = [
  { value: 'none', text: '不带现场（只发指令）' },
  { value: 'ocr', text: '带上区域文字（识别一遍给 AI）', symbol: '🔤' },
  { value: 'image', text: '带上区域截图（给有眼睛的 AI 看）', symbol: '🖼️' },
];

export function showNotifySettings(): KeyListener {
  const prompt = create('textarea', {
    id: 'np',
    rows: 3,
    placeholder: '给 AI 的指令，比如：朋友圈有互动了，去看看谁点的赞，按流程处理',
  });
  // The shared name makes the browser keep one radio checked at a time; 'none' starts out checked.
  const choices = ATTACHMENTS.map(({ value }, index) =>
    create('input', { type: 'radio', name: 'att', value, checked: index === 0 }),
  );
  const attachments = ATTACHMENTS.map(({ text, symbol }, index) =>
    create('label', {}, choices[index], symbol ? icon(symbol) : null, text),
  );
  const stop = create('input', { id: 'ns', type: 'checkbox', checked: true });
  const stopLine = create('label', {}, stop, '通知后停止值守（工作流最后一步会再把它打开，形成循环）');
  const title = create('h1', {}, '🤖 元素冒出来后，喊 AI 来处理');
  // confirm reads the fields only when it is called, so the answer holds what they say at that
  // moment.
  const ok = createItem('✔️', '确定', confirm);
  ok.classList.add('ok', 'active');

  show(HINT, create('div', { className: 'notify' }, title, prompt, ...attachments, stopLine), ok);
  prompt.focus();

  function confirm(): void {
    void finish('rpa-ctrl-menu-notifycfg', {
      prompt: prompt.value,
      attach: choices.find(({ checked }) => checked)?.value ?? 'none',
      stopOnNotify: stop.checked,
    });
  }

  // Meanwhile the keys belong to the input method.
  let isComposing = false;
  window.addEventListener('compositionstart', () => {
    isComposing = true;
  });
  window.addEventListener('compositionend', () => {
    isComposing = false;
  });

  const press: KeyListener = key => {
    if (isComposing) return;
    if (key === 'Enter' || key === 'Ctrl') confirm();
    else if (key === 'Escape') void finish('rpa-ctrl-menu-notifycfg', { cancel: true });
  };

  // The recorder passes on keys only while this window hasn't got them itself.
  window.addEventListener('keydown', event => {
    const { key, shiftKey } = event;
    // Shift+Enter is left to the textarea, where it breaks the line. Ctrl is accepted only through
    // the returned listener.
    if (isComposing || shiftKey || (key !== 'Enter' && key !== 'Escape')) return;
    // Without this, Enter would also put a line break into the instruction.
    event.preventDefault();
    press(key);
  });
  return press;
}
