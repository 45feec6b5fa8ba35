// Loads the slots of the workspace panel, which ship with the program, and feeds them: with links of the conversation,
// files that the agent has written, and what it has changed in them.
import { desktop } from './desktop';
import { create } from './dom';
import { type FinishedStep, STEP_EVENT } from './step-event';

const SLOTS = ['manager', 'browser', 'files', 'editor', 'desktop', 'terminal'];
/** The slots expect `showToast` in their page. */
const SCRIPTS = ['/public/js/chat-toast.js', ...SLOTS.map(name => `/workspace/slot-${name}.js`)];

interface Slots {
  init(): void;
  activate(id: string): void;
  /** The slots' own operations, by their slots. */
  get(id: string): Record<'navigate' | 'addFile' | 'openFile' | 'updateDiff', (...args: unknown[]) => void>;
}

const slots = () => (window as unknown as { SlotManager: Slots }).SlotManager;

export const slotsHost = create('div', { id: 'workspaceSlots' });

/** They load side by side and run in order. */
const loadScript = (src: string) =>
  new Promise((resolve, reject) => {
    const script = create('script', { src, async: false, onload: resolve, onerror: reject });
    document.head.append(script);
  });

const changesOf = (type: 'removed' | 'added', text: unknown, firstLine: number) =>
  String(text)
    .split('\n')
    .map((line, index) => ({ type, line: firstLine + index, oldText: line, newText: line }));

/** As the step meant it: from the folder where it worked. */
function pathOf({ params, raw }: FinishedStep): string {
  const path = String(raw['path'] ?? params['file_path']);
  const folder = params['workdir'];
  return folder && !/^([a-z]:)?[\\/]/i.test(path) ? `${folder}/${path}` : path;
}

async function showFile(step: FinishedStep): Promise<void> {
  const { type, params } = step;
  const path = pathOf(step);
  const bytes = await desktop.previewReadFile(path);
  // The step has line feeds alone, whatever the file has.
  const text = new TextDecoder().decode(bytes).replaceAll('\r\n', '\n');
  const name = path.split(/[\\/]/).at(-1)!;
  const extension = /\.[^.]+$/.exec(name)?.[0] ?? '';
  slots().get('files').addFile({ name, path, size: bytes.length, type: extension });
  slots().get('editor').openFile(path, text);
  slots().get('editor').updateDiff([]);
  if (type !== 'edit') return;
  const { old_string, new_string } = params;
  const line = text.slice(0, text.indexOf(String(new_string))).split('\n').length;
  slots().activate('editor');
  slots()
    .get('editor')
    .updateDiff([...changesOf('removed', old_string, line), ...changesOf('added', new_string, line)]);
}

/** Somebody looks at the panel, and there may be nothing in front yet. Until the slots are there it stays empty. */
export function showSlots(): void {
  const hasTabs = slotsHost.querySelector('.slot-tab-bar');
  if (hasTabs && !slotsHost.querySelector('.workspace-slot')) slots().activate('browser');
}

async function loadSlots(): Promise<void> {
  Object.assign(window, { _D: { IS_DESKTOP: Boolean(desktop) } });
  await Promise.all(SCRIPTS.map(loadScript));
  slots().init();
  if (slotsHost.checkVisibility()) showSlots();
}

/** `open` brings the panel into view. */
export function openSlots(open: () => void): void {
  const loaded = loadSlots();
  desktop?.onBrowserNavigate(async address => {
    await loaded;
    open();
    slots().activate('browser');
    slots().get('browser').navigate(address);
    desktop.ackBrowserNavigate(address);
  });
  addEventListener(STEP_EVENT, async event => {
    await loaded;
    const step = (event as CustomEvent<FinishedStep>).detail;
    if (['write', 'edit'].includes(step.type) && step.raw.success) showFile(step);
  });
}
