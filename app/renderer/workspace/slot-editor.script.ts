// The workspace panel's editor: a plain text, and beside it what the agent has changed.
{
  const CHANGES: Record<string, [sign: string, color: string]> = {
    added: ['+', '#22a06b'],
    removed: ['-', '#e5484d'],
  };
  const OTHER_CHANGE = ['~', '#e8890c'] as const;
  const NO_FILE = '无文件打开';

  const MARKUP = `
    <style>
      .slot-editor { display: flex; flex-direction: column; height: 100%; }
      .slot-editor header { display: flex; gap: 6px; align-items: center; padding: 6px 10px; }
      .slot-editor header span { flex: 1; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
      .slot-editor header button { flex: none; }
      .slot-editor .active { background: var(--accent, #3b82f6); color: #fff; }
      .slot-editor > div { display: grid; flex: 1; grid: minmax(0, 1fr) / auto-flow minmax(0, 1fr); min-height: 0; }
      .slot-editor textarea { padding: 10px; border: 0; outline: 0;
        resize: none; background: transparent; color: inherit; font: 13px/1.5 Consolas, monospace; tab-size: 2; }
      #slotDiffPanel { padding: 10px; overflow: auto; border-left: 1px solid #8884;
        font: 12px/1.6 Consolas, monospace; white-space: pre-wrap; overflow-wrap: anywhere; }
      #slotDiffPanel[hidden] { display: none; }
      .slot-editor > .comparing { grid-template: minmax(0, 1fr) / minmax(0, 1fr) minmax(0, 2fr); }
    </style>
    <div class="slot-editor">
      <header>
        <span id="editorFileName"></span>
        <button type="button" id="editorDiffBtn" onclick="_editorSlot._toggleDiff()">Δ Diff</button>
        <button type="button" onclick="_editorSlot._save()">保存</button>
      </header>
      <div>
        <textarea id="slotEditor" placeholder="选择文件开始编辑..." spellcheck="false"></textarea>
        <div id="slotDiffPanel" hidden></div>
      </div>
    </div>`;

  if (typeof _D === 'undefined') Object.assign(window, { _D: {} });
  let currentFile = '';
  let modifiedContent = '';
  let isComparing = false;
  let view:
    | { name: HTMLElement; text: HTMLTextAreaElement; changes: HTMLElement; toggle: HTMLElement }
    | undefined;

  const show = () => {
    if (!view) return;
    view.name.textContent = currentFile.split('\\').at(-1) || NO_FILE;
    view.text.value = modifiedContent;
  };

  const lineOf = ({ line, type, oldText, newText }: FileChange) => {
    const [sign, color] = CHANGES[type] ?? OTHER_CHANGE;
    const mark = Object.assign(document.createElement('span'), { textContent: `${sign} L${line}` });
    mark.style.color = color;
    const row = document.createElement('div');
    row.append(mark, ` ${newText || oldText || ''}`);
    return row;
  };

  const operations = {
    openFile(path?: string, content?: string) {
      currentFile = path ?? '';
      modifiedContent = content ?? '';
      show();
    },
    updateDiff(changes?: FileChange[]) {
      if (!changes || !view) return;
      view.changes.hidden = false;
      view.changes.replaceChildren(...changes.map(lineOf));
    },
  };

  const toggleDiff = () => {
    if (!view) return;
    isComparing = !isComparing;
    view.changes.hidden = !isComparing;
    view.changes.parentElement!.classList.toggle('comparing', isComparing);
    view.toggle.classList.toggle('active', isComparing);
  };

  const save = async () => {
    const desktop = _D.IS_DESKTOP ? window.vqrDesktop : undefined;
    if (!currentFile || !desktop?.writeFile) return;
    try {
      await desktop.writeFile(currentFile, modifiedContent);
      showToast?.('success', '文件已保存');
    } catch (error) {
      showToast?.('error', `保存失败: ${(error as Error).message}`);
    }
  };

  const slot = {
    id: 'editor',
    type: 'editor',
    name: '编辑',
    icon: '✏️',
    ...operations,
    render(parent: HTMLElement) {
      parent.innerHTML = MARKUP;
      view = {
        name: parent.querySelector('#editorFileName')!,
        text: parent.querySelector('textarea')!,
        changes: parent.querySelector('#slotDiffPanel')!,
        toggle: parent.querySelector('#editorDiffBtn')!,
      };
      const { text } = view;
      text.addEventListener('input', () => {
        modifiedContent = text.value;
      });
      show();
      Object.assign(window, { _editorSlot: { ...operations, _toggleDiff: toggleDiff, _save: save } });
    },
  };
  _D.SlotManager?.register(slot);
}
