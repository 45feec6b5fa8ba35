// Shows one of the program's features: a list of entries, each with its buttons, and how the last press of one ended.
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
  /** Tells what the program reports meanwhile; answers the function that ends it. */
  follow?(tell: (text: string) => void): () => void;
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

export function openFeature({ name, empty, list, actions, follow }: Feature): void {
  const entries = create('div', { className: 'components' }, '正在读取…');
  const outcome = create('p', { className: 'faint', role: 'status' });
  const tell = (text: string, className = 'faint') =>
    Object.assign(outcome, { textContent: text, className });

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
    tell('…');
    try {
      const reply = await act();
      if (isRecord(reply) && reply['error']) tell(String(reply['error']), 'failure');
      else tell(reply ? `${text.replace('…', '')}：完成` : '');
    } catch (error) {
      tell(messageOf(error), 'failure');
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
      outcome,
      iconButton('close', `关闭${name}`, () => box.close()),
    ),
    entries,
    create('footer', {}, ...actions.map(buttonOf)),
  );
  const end = follow?.(tell);
  box.onclose = () => {
    end?.();
    box.remove();
  };
  document.body.append(box);
  box.showModal();
  void show();
}
