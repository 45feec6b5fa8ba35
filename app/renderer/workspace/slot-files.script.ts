// The workspace panel's list of the files that the agent has produced, with a look at the chosen one.
{
  const PICTURES = ['.png', '.jpg', '.jpeg', '.gif', '.webp', '.bmp'];
  const TEXTS = ['.txt', '.md', '.json', '.js', '.py', '.html', '.css', '.log', '.csv'];
  const ICONS: Record<string, string> = {
    '.js': '📜',
    '.py': '🐍',
    '.md': '📝',
    '.json': '📋',
    '.txt': '📄',
    '.html': '🌐',
    '.css': '🎨',
    '.zip': '📦',
    '.png': '🖼️',
    '.jpg': '🖼️',
    '.pdf': '📕',
    '.docx': '📘',
    '.xlsx': '📊',
    '.pptx': '📽️',
    '.log': '📋',
    '.csv': '📊',
  };
  const OTHER_ICON = '📄';

  const MARKUP = `
    <style>
      .slot-files { display: flex; height: 100%; }
      .slot-files aside { display: flex; flex: none; flex-direction: column; box-sizing: border-box; width: 220px;
        border-right: 1px solid #8884; }
      .slot-files header { display: flex; align-items: center; justify-content: space-between; padding: 8px 10px; }
      .slot-files header button { padding: 2px 6px; border: 0; background: none; }
      #slotFileList { flex: 1; min-height: 0; overflow-y: auto; }
      .file-item { display: flex; gap: 6px; align-items: center; width: 100%; padding: 6px 10px; border: 0;
        border-radius: 0; background: none; color: inherit; font: inherit; font-size: 13px; text-align: left; }
      .file-item:hover { background: #8882; }
      .file-item.selected { background: #3b82f633; }
      .file-item span { flex: 1; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
      .file-item small { color: #888; }
      .slot-files section { display: flex; flex: 1; flex-direction: column; min-width: 0; }
      #slotFilePreview { display: grid; flex: 1; place-items: center; min-height: 0; padding: 10px; overflow: auto;
        color: #888; text-align: center; overflow-wrap: anywhere; }
      #slotFilePreview img { max-width: 100%; max-height: 100%; object-fit: contain; }
      #slotFilePreview pre { place-self: start stretch; max-height: none; margin: 0; font: 12px/1.5 Consolas, monospace;
        text-align: left; white-space: pre-wrap; }
      #slotFilePreview b { display: block; font-size: 48px; }
      .slot-files footer { display: flex; flex-wrap: wrap; gap: 6px; padding: 8px 10px; }
    </style>
    <div class="slot-files">
      <aside>
        <header><span></span><button type="button" title="刷新" onclick="_filesSlot._refresh()">🔄</button></header>
        <div id="slotFileList"></div>
      </aside>
      <section>
        <div id="slotFilePreview">选择文件预览</div>
        <footer>
          <button type="button" onclick="_filesSlot._openExternal()">🔗 打开外部</button>
          <button type="button" onclick="_filesSlot._copyPath()">📋 复制路径</button>
        </footer>
      </section>
    </div>`;

  if (typeof _D === 'undefined') Object.assign(window, { _D: {} });
  let files: ProducedFile[] = [];
  let selected: ProducedFile | undefined;
  let view: { title: HTMLElement; list: HTMLElement; preview: HTMLElement } | undefined;

  const desktop = () => (_D.IS_DESKTOP ? window.vqrDesktop : undefined);
  const typeOf = ({ type }: ProducedFile) => (type ?? '').toLowerCase();

  const make = (name: string, textContent: string) =>
    Object.assign(document.createElement(name), { textContent });

  const sizeOf = ({ size }: ProducedFile) => {
    if (!size) return '';
    if (size < 1024) return `${size}B`;
    if (size < 1024 ** 2) return `${(size / 1024).toFixed(1)}KB`;
    return `${(size / 1024 ** 2).toFixed(1)}MB`;
  };

  const picture = ({ path }: ProducedFile) => {
    const image = new Image();
    image.addEventListener('error', () => image.replaceWith('无法加载图片'));
    image.src = `localfile://video/?p=${encodeURIComponent(path.replaceAll('\\', '/'))}`;
    return image;
  };

  const textIn = async ({ path }: ProducedFile) => {
    const program = desktop();
    if (!program?.readFile) return '文本预览需桌面端支持';
    try {
      return make('pre', await program.readFile(path));
    } catch {
      return '无法读取文件';
    }
  };

  const card = (file: ProducedFile) => {
    const element = document.createElement('div');
    element.append(make('b', OTHER_ICON), make('div', file.name), make('small', sizeOf(file)));
    return element;
  };

  const select = async (file: ProducedFile) => {
    selected = file;
    for (const item of view!.list.querySelectorAll<HTMLElement>('.file-item')) {
      item.classList.toggle('selected', item.dataset['path'] === file.path);
    }
    const type = typeOf(file);
    const shown = PICTURES.includes(type)
      ? picture(file)
      : TEXTS.includes(type)
        ? await textIn(file)
        : card(file);
    // A slow file must not take the place of one that was chosen after it.
    if (selected === file) view!.preview.replaceChildren(shown);
  };

  const itemOf = (file: ProducedFile) => {
    const item = Object.assign(document.createElement('button'), {
      type: 'button',
      className: 'file-item',
      title: file.path,
      onclick: () => select(file),
    });
    item.dataset['path'] = file.path;
    item.classList.toggle('selected', file.path === selected?.path);
    item.append(ICONS[typeOf(file)] ?? OTHER_ICON, make('span', file.name), make('small', sizeOf(file)));
    return item;
  };

  const draw = () => {
    if (!view) return;
    const { list, title } = view;
    title.textContent = `📄 产出物 (${files.length})`;
    const focused = list.contains(document.activeElement) && (document.activeElement as HTMLElement);
    const items = files.map(itemOf);
    list.replaceChildren(...items);
    // The agent may produce a file while somebody goes through the list with the keyboard.
    if (focused) items.find(({ dataset }) => dataset['path'] === focused.dataset['path'])?.focus();
  };

  const operations = {
    addFile(file: ProducedFile) {
      const listed = files.find(({ path }) => path === file.path);
      if (listed) Object.assign(listed, file);
      else files.unshift(file);
      draw();
    },
    setFiles(list?: ProducedFile[]) {
      files = list ?? [];
      draw();
    },
  };

  const refresh = async () => {
    const folder = typeof Workspace === 'undefined' ? undefined : Workspace.getActive?.()?.path;
    const listed =
      folder &&
      (await desktop()
        ?.listFiles?.(folder)
        .catch(() => undefined));
    if (!listed) return;
    operations.setFiles(
      listed.map(({ name, path, size, ext, mtime }) => ({ name, path, size, type: ext, createdAt: mtime })),
    );
  };

  /** Shows the file in its folder: a script would run if it were opened. */
  const openExternal = async () => {
    const answer = selected && (await desktop()?.revealPath?.({ path: selected.path }));
    if (answer && !answer.success) showToast?.('error', answer.error);
  };

  const copyPath = async () => {
    if (!selected) return;
    await navigator.clipboard.writeText(selected.path);
    showToast?.('success', '路径已复制');
  };

  const own = {
    _refresh: refresh,
    _openExternal: openExternal,
    _copyPath: copyPath,
  };

  const slot = {
    id: 'files',
    type: 'files',
    name: '文件',
    icon: '📁',
    ...operations,
    render(parent: HTMLElement) {
      parent.innerHTML = MARKUP;
      view = {
        title: parent.querySelector('header span')!,
        list: parent.querySelector('#slotFileList')!,
        preview: parent.querySelector('#slotFilePreview')!,
      };
      draw();
      Object.assign(window, { _filesSlot: { ...operations, ...own } });
    },
  };
  _D.SlotManager?.register(slot);
}
