// Shows one of the program's features: a list of entries, each with its buttons, and how the last presses ended.
import { isRecord } from '../../../app/common/is-record';
import { VQDialog } from './dialogs';
import { create, iconButton } from './dom';

export interface Action {
  text: string;
  /** Asked first. */
  question?: string;
  /** Its reply may name an error; nothing when the user changed their mind. */
  act(): unknown;
}

export interface Entry {
  name: string;
  detail: string;
  actions: Action[];
}

export interface Feature {
  name: string;
  /** Stands in the place of entries. */
  empty: string;
  list(): Promise<Entry[]>;
  actions: Action[];
  /** Tells what the program reports meanwhile, and of what; answers the function that ends it. */
  follow?(tell: (subject: string, text: string) => void): () => void;
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

export function openFeature({ name, empty, list, actions, follow }: Feature): void {
  const entries = create('div', { className: 'components' }, '正在读取…');
  const outcomes = create('div', { className: 'outcomes', role: 'status' });
  const addLine = (text: string) => {
    const line = create('p', { className: 'faint' }, text);
    outcomes.append(line);
    return line;
  };
  const reported = new Map<string, HTMLElement>();
  const report = (subject: string, text: string) => {
    const line = reported.get(subject) ?? addLine('');
    reported.set(subject, line);
    line.textContent = text;
  };

  async function show(): Promise<void> {
    try {
      const found = await list();
      entries.replaceChildren(...(found.length > 0 ? found.map(rowOf) : [empty]));
    } catch (error) {
      entries.replaceChildren(messageOf(error));
    }
  }

  async function press({ text, question, act }: Action): Promise<void> {
    if (question && !(await VQDialog.confirm(question, { title: `${text}？`, okText: text }))) return;
    for (const ended of outcomes.querySelectorAll('.ended')) ended.remove();
    const name = text.replace('…', '');
    // Of its own: others may be under way.
    const line = addLine(`${name}…`);
    const end = (outcome: string, className = 'faint') => {
      line.textContent = outcome && `${name}：${outcome}`;
      line.className = `${className} ended`;
    };
    try {
      const reply = await act();
      if (isRecord(reply) && reply['error']) end(String(reply['error']), 'failure');
      else end(reply ? '完成' : '');
    } catch (error) {
      end(messageOf(error), 'failure');
    }
    await show();
  }

  const buttonOf = (action: Action) =>
    create('button', { type: 'button', className: 'quiet', onclick: () => press(action) }, action.text);
  const rowOf = (entry: Entry) =>
    create(
      'div',
      { className: 'row' },
      create('strong', { title: entry.name }, entry.name),
      create('span', { className: 'faint', title: entry.detail }, entry.detail),
      ...entry.actions.map(buttonOf),
    );

  const box = create(
    'dialog',
    { className: 'message-box environment feature' },
    create(
      'header',
      { className: 'row' },
      create('h3', {}, name),
      outcomes,
      iconButton('close', `关闭${name}`, () => box.close()),
    ),
    entries,
    create('footer', {}, ...actions.map(buttonOf)),
  );
  const end = follow?.(report);
  box.onclose = () => {
    end?.();
    box.remove();
  };
  document.body.append(box);
  box.showModal();
  void show();
}
