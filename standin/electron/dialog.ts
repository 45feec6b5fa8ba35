// Message boxes and file dialogs. Tests prepare their answers; a person gets the browser's own small boxes; and
// without either a dialog ends as if it had been closed.
import { homedir } from 'node:os';
import type {
  Dialog,
  MessageBoxOptions,
  MessageBoxReturnValue,
  OpenDialogOptions,
  OpenDialogReturnValue,
  SaveDialogOptions,
  SaveDialogReturnValue,
} from 'electron';
import { hasScreen } from './browser';
import { BrowserWindow } from './browser-window';

interface Answers {
  showMessageBox: Partial<MessageBoxReturnValue>;
  showOpenDialog: Partial<OpenDialogReturnValue>;
  showSaveDialog: Partial<SaveDialogReturnValue>;
}

type DialogKind = keyof Answers;

/** By kind of dialog, the next one's answer first. Whoever starts the program can give them along. */
export const preparedAnswers: { [Kind in DialogKind]?: Answers[Kind][] } = JSON.parse(
  process.env['STANDIN_DIALOG_ANSWERS'] ?? '{}',
);

/** Every dialog shown so far, the latest last. */
export const shownDialogs: { kind: DialogKind; options: object }[] = [];

/** Dialogs take their options last, after an owner window if there is one. */
function show<Kind extends DialogKind, Options extends object>(kind: Kind, args: unknown[]) {
  const options = args.at(-1) as Options;
  shownDialogs.push({ kind, options });
  return { options, answer: preparedAnswers[kind]?.shift() };
}

/** Shows one of the browser's boxes over the window in use. */
export async function askPerson(box: 'alert' | 'confirm' | 'prompt', ...texts: unknown[]): Promise<unknown> {
  const window = BrowserWindow.getFocusedWindow() ?? BrowserWindow.getAllWindows()[0];
  if (!hasScreen || !window) return undefined;
  return window.webContents.executeJavaScript(`${box}(...${JSON.stringify(texts)})`);
}

const askPath = (title = '', defaultPath = homedir()) =>
  askPerson('prompt', title, defaultPath) as Promise<string | null | undefined>;

export const dialog = {
  showMessageBox: async (...args: unknown[]) => {
    const { options, answer } = show<'showMessageBox', MessageBoxOptions>('showMessageBox', args);
    const { title, message, detail, buttons = [], cancelId = buttons.length - 1 } = options;
    const result = { response: 0, checkboxChecked: false, ...answer };
    if (answer) return result;
    const text = [title, message, detail].filter(Boolean).join('\n\n');
    const isAccepted = await askPerson(buttons.length > 1 ? 'confirm' : 'alert', text);
    return { ...result, response: isAccepted === false ? cancelId : 0 };
  },
  showOpenDialog: async (...args: unknown[]) => {
    const { options, answer } = show<'showOpenDialog', OpenDialogOptions>('showOpenDialog', args);
    if (answer) return { canceled: false, filePaths: [], ...answer };
    const path = await askPath(options.title, options.defaultPath);
    return { canceled: !path, filePaths: path ? [path] : [] };
  },
  showSaveDialog: async (...args: unknown[]) => {
    const { options, answer } = show<'showSaveDialog', SaveDialogOptions>('showSaveDialog', args);
    if (answer) return { canceled: false, filePath: '', ...answer };
    const path = await askPath(options.title, options.defaultPath);
    return { canceled: !path, filePath: path ?? '' };
  },
} satisfies Partial<Dialog>;
