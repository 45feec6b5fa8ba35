// The workspace panel's terminal: what the cloud service reports of the agent's commands, as plain text.
{
  const MAX_ENTRIES = 500;
  const STREAM = '/api/desktop/terminal-stream';

  const MARKUP = `
    <style>
      .slot-terminal { display: flex; flex-direction: column; height: 100%; background: #1e1e1e; color: #d4d4d4;
        font: 13px/1.5 Consolas, monospace; }
      .slot-terminal pre { flex: 1; min-height: 0; max-height: none; margin: 0; padding: 10px; overflow-y: auto; background: none;
        color: inherit; font: inherit; white-space: pre-wrap; overflow-wrap: anywhere; }
      .slot-terminal label { display: flex; gap: 8px; padding: 8px 10px; border-top: 1px solid #333; }
      .slot-terminal input { flex: 1; min-width: 0; padding: 0; border: 0; outline: 0; background: none;
        color: inherit; font: inherit; }
    </style>
    <div class="slot-terminal">
      <pre id="termOutput"></pre>
      <label>$ <input placeholder="输入 shell 命令..." autocomplete="off" spellcheck="false" /></label>
    </div>`;

  if (typeof _D === 'undefined') Object.assign(window, { _D: {} });
  const entries: string[] = [];
  let output: HTMLElement;
  let input: HTMLInputElement;
  let stream: EventSource | undefined;

  const desktop = () => (_D.IS_DESKTOP ? window.vqrDesktop : undefined);

  const append = (entry: string) => {
    entries.push(entry);
    if (entries.length > MAX_ENTRIES) entries.shift();
    output.textContent = entries.join('\n');
    output.scrollTop = output.scrollHeight;
  };

  const appendOutput = (text?: string, errorText?: string) => {
    if (text) append(text);
    if (errorText) append(`\x1b[31m${errorText}\x1b[0m`);
  };

  const run = async (command: string) => {
    const program = desktop();
    if (!program?.execShell) return append('[终端命令需桌面端支持]');
    try {
      const { stdout, stderr } = await program.execShell(command);
      appendOutput(stdout, stderr);
    } catch (error) {
      append(`Error: ${(error as Error).message}`);
    }
  };

  const receive = ({ data }: MessageEvent<string>) => {
    try {
      const { output: text, error } = JSON.parse(data);
      appendOutput(text, error);
    } catch {
      append(data);
    }
  };

  _D.SlotManager?.register({
    id: 'terminal',
    type: 'terminal',
    name: '终端',
    icon: '⌨️',
    render(parent) {
      parent.innerHTML = MARKUP;
      output = parent.querySelector('#termOutput')!;
      output.textContent = '$ 终端就绪 (输入命令后按 Enter 执行)\n';
      input = parent.querySelector('input')!;
      input.addEventListener('keydown', ({ key, isComposing }) => {
        const command = input.value.trim();
        // While Chinese is typed, Enter only chooses what was meant.
        if (key !== 'Enter' || isComposing || !command) return;
        append(`$ ${command}`);
        input.value = '';
        run(command);
      });
    },
    activate() {
      if (desktop()) {
        stream = new EventSource(STREAM);
        stream.addEventListener('message', receive);
        // It connects again by itself.
        stream.addEventListener('error', () => append('[连接断开]'));
      }
      input.focus();
    },
    deactivate: () => stream?.close(),
  });
}
