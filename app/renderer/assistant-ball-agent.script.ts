// The hub of the ball's scripts: the one record that they share, and the page's settings.

function $<Kind extends HTMLElement = HTMLElement>(id: string): Kind {
  return document.getElementById(id) as Kind;
}

function vqr() {
  return window.vqrBall;
}

function emptyStates(): PetScheme {
  return { idle: [], hover: [], typing: [], working: [], done: [] };
}

const __ab = {
  messagesEl: $('abMessages'),
  inputEl: $<HTMLTextAreaElement>('abInput'),
  sendBtn: $<HTMLButtonElement>('abSend'),
  modelSelect: $<HTMLSelectElement>('abModelSelect'),
  imgBtn: $('abImgBtn'),
  imgPreview: $('abImgPreview'),
  quickInput: $<HTMLInputElement>('abQuickInput'),
  quickSend: $<HTMLButtonElement>('abQuickSend'),
  quickPills: $('abQuickPills'),
  quickWrap: $('abQuick'),
  bubblesEl: $('abBubbles'),
  sessionsBtn: $('abSessionsBtn'),
  settingsBtn: $('abSettingsBtn'),
  sessionsDrawer: $('abSessions'),
  settingsDrawer: $('abSettings'),
  settingsClose: $('abSettingsClose'),
  workDirInput: $<HTMLInputElement>('abWorkDir'),
  pickDirBtn: $('abPickDir'),
  saveSettingsBtn: $('abSaveSettings'),
  newSessionBtn: $('abNewSession'),
  workDirHint: $('abWorkDirHint'),
  bubbleBgRange: $<HTMLInputElement>('abBubbleBg'),
  bubbleBgVal: $('abBubbleBgVal'),

  config: { modelId: '', systemPrompt: '', workDir: '', permissionLevel: 'full' } as {
    modelId?: string;
    workDir?: string;
    bubbleBg?: number;
    lastSessionId?: string;
  },
  defaultWorkDir: '',
  currentSessionId: null as string | null,
  attachments: [] as BallAttachment[],
  quickAttachments: [] as BallAttachment[],
  running: false,
  availableModels: [] as BallModel[],
  ballModelKind: 'text' as 'text' | MediaKind,
  BUBBLE_W: 332,
  BUBBLE_H: 200,
  BUBBLE_MAX_ROWS: 6,
  _lastFitH: 0,
  _fitRaf: 0,
  STATES: ['idle', 'hover', 'typing', 'working', 'done'] as const satisfies PetState[],
  petDraft: null as PetConfig | null,
  petScheme: 'default' as PetSchemeName,
  petSelectedId: null as string | null,
  petSelectedState: null as PetState | null,
  petResetArmed: false,
};

/** An element with these members and content: text stays text. */
function abCreate<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  members: Partial<HTMLElementTagNameMap[Name]> = {},
  ...content: (Node | string)[]
): HTMLElementTagNameMap[Name] {
  const element = Object.assign(document.createElement(name), members);
  element.append(...content);
  return element;
}

const AB_ESCAPES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};
function escapeHtml(value: unknown): string {
  return String(value ?? '').replace(/[&<>"']/g, sign => AB_ESCAPES[sign]!);
}

async function loadConfig(callback?: () => void): Promise<void> {
  try {
    const config = await vqr()?.getConfig?.();
    if (typeof config === 'object' && config) __ab.config = config;
  } catch {}
  applyConfigToUI();
  callback?.();
}

function applyConfigToUI(): void {
  const { config, defaultWorkDir } = __ab;
  if (config.modelId) __ab.modelSelect.value = config.modelId;
  applyBubbleBg(config.bubbleBg ?? AB_OPACITY);
  __ab.workDirInput.value = config.workDir ?? '';
  if (config.workDir) {
    __ab.workDirHint.textContent = `当前使用自定义目录（留空可恢复默认：${defaultWorkDir}）`;
  } else {
    __ab.workDirHint.textContent = defaultWorkDir && `默认：${defaultWorkDir}（每次对话独立子目录）`;
  }
}

/** Stores the page's own settings; the file's other members belong to other windows, which may have changed them. */
function persistConfig(): void {
  const own = {
    modelId: __ab.modelSelect.value || __ab.config.modelId,
    workDir: __ab.workDirInput.value.trim(),
    bubbleBg: Number.parseInt(__ab.bubbleBgRange.value, 10),
    ...(__ab.currentSessionId && { lastSessionId: __ab.currentSessionId }),
  };
  Object.assign(__ab.config, own);
  // The hint tells of the folder that is stored.
  applyConfigToUI();
  vqr()
    ?.setConfig?.(own)
    .catch(() => {});
}

const AB_OPACITY = 92;

/** How dark the background of answers is: they lie over whatever the desktop shows. */
function applyBubbleBg(value: unknown): void {
  const percent = Math.min(100, Math.max(30, Number.parseInt(String(value), 10) || AB_OPACITY));
  document.documentElement.style.setProperty('--abBgA', (percent / 100).toFixed(2));
  if (__ab.bubbleBgRange.value !== String(percent)) __ab.bubbleBgRange.value = String(percent);
  __ab.bubbleBgVal.textContent = `${percent}%`;
}

async function loadDefaultWorkDir(): Promise<void> {
  try {
    __ab.defaultWorkDir = (await vqr()?.getDefaultWorkDir?.()) || '';
    applyConfigToUI();
  } catch {}
}

/** Starts the page once the last script has come, whoever asks first. */
function __abTryInit(): void {
  if (window.__abInited || typeof init === 'undefined') return;
  window.__abInited = true;
  try {
    init();
  } catch (error) {
    console.error('[ball-agent] init 异常:', error);
  }
}

Object.assign(window, {
  ballAgent: {
    onPanelOpen: (...args: Parameters<typeof refreshPanelOnOpen>) => refreshPanelOnOpen(...args),
  },
});
if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', __abTryInit);
else __abTryInit();
