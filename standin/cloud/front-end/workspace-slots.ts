// Loads the slots of the workspace panel, which ship with the program, and feeds them: with links of the conversation,
// files that the agent has written, and what it has changed in them.
import { desktop } from './desktop';
import { create } from './dom';
import { type FinishedStep, STEP_EVENT } from './step-event';

const SCRIPTS = ['manager', 'browser', 'files', 'editor', 'desktop', 'terminal'];

interface Slots {
  init(): void;
  activate(id: string): void;
  /** The slots' own operations, by their slots. */
  get(id: string): Record<'navigate' | 'addFile' | 'openFile' | 'updateDiff', (...args: unknown[]) => void>;
}

const slots = () => (window as unknown as { SlotManager: Slots }).SlotManager;

export const slotsHost = create('div', { id: 'workspaceSlots' });

const loadScript = (name: string) =>
  new Promise((resolve, reject) => {
    const script = create('script', { src: `/workspace/slot-${name}.js`, onload: resolve, onerror: reject });
    document.head.append(script);
  });

const changesOf = (type: 'removed' | 'added', text: unknown, firstLine: number) =>
  String(text)
    .split('\n')
    .map((line, index) => ({ type, line: firstLine + index, oldText: line, newText: line }));

async function showFile({ type, params, raw }: FinishedStep): Promise<void> {
  const path = String(raw['path'] ?? params['file_path']);
  const bytes = await desktop.previewReadFile(path);
  const text = new TextDecoder().decode(bytes);
  const name = path.split(/[\\/]/).at(-1)!;
  const extension = /\.[^.]+$/.exec(name)?.[0] ?? '';
  slots().get('files').addFile({ name, path, size: bytes.length, type: extension });
  slots().get('editor').openFile(path, text);
  if (type !== 'edit') return;
  const { old_string, new_string } = params;
  const line = text.slice(0, text.indexOf(String(new_string))).split('\n').length;
  slots().activate('editor');
  slots()
    .get('editor')
    .updateDiff([...changesOf('removed', old_string, line), ...changesOf('added', new_string, line)]);
}

let isShown = false;

/** Somebody looks at the panel: the first time there is nothing in front yet. */
export function showSlots(): void {
  if (isShown || !slots()) return;
  slots().activate('browser');
  isShown = true;
}

/** `open` brings the panel into view. */
export async function openSlots(open: () => void): Promise<void> {
  Object.assign(window, { _D: { IS_DESKTOP: Boolean(desktop) } });
  for (const name of SCRIPTS) await loadScript(name);
  slots().init();

  desktop?.onBrowserNavigate(address => {
    open();
    slots().activate('browser');
    slots().get('browser').navigate(address);
    desktop.ackBrowserNavigate(address);
  });
  addEventListener(STEP_EVENT, event => {
    const step = (event as CustomEvent<FinishedStep>).detail;
    if (['write', 'edit'].includes(step.type) && step.raw.success) showFile(step);
  });
}
