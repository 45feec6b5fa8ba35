// Message boxes and file dialogs. Nobody sits at them here: tests prepare the answers, and without one a dialog
// ends as if it had been closed.
import type { Dialog, MessageBoxReturnValue, OpenDialogReturnValue, SaveDialogReturnValue } from 'electron';

interface Answers {
  showMessageBox: Partial<MessageBoxReturnValue>;
  showOpenDialog: Partial<OpenDialogReturnValue>;
  showSaveDialog: Partial<SaveDialogReturnValue>;
}

type DialogKind = keyof Answers;

export interface ShownDialog {
  kind: DialogKind;
  options: Record<string, unknown>;
}

const prepared: { [Kind in DialogKind]: Answers[Kind][] } = {
  showMessageBox: [],
  showOpenDialog: [],
  showSaveDialog: [],
};

/** Every dialog shown so far, the latest last. */
export const shownDialogs: ShownDialog[] = [];

/** Answers the next dialog of this kind that has no answer yet. */
export function answerDialog<Kind extends DialogKind>(kind: Kind, answer: Answers[Kind]): void {
  prepared[kind].push(answer);
}

/** Dialogs take their options last, after an owner window if there is one. */
function show<Kind extends DialogKind>(kind: Kind, args: unknown[]): Answers[Kind] | undefined {
  const options = args.at(-1) as Record<string, unknown>;
  shownDialogs.push({ kind, options });
  console.log(`[dialog] ${options['title'] ?? ''} ${options['message'] ?? ''}`.trimEnd());
  return prepared[kind].shift();
}

export const dialog = {
  showMessageBox: async (...args: unknown[]) => {
    const answer = show('showMessageBox', args);
    return { response: 0, checkboxChecked: false, ...answer };
  },
  showOpenDialog: async (...args: unknown[]) => {
    const answer = show('showOpenDialog', args);
    return { canceled: !answer, filePaths: [], ...answer };
  },
  showSaveDialog: async (...args: unknown[]) => {
    const answer = show('showSaveDialog', args);
    return { canceled: !answer, filePath: '', ...answer };
  },
} satisfies Partial<Dialog>;
