// The panel's model menu: the chat's model, and the engines that make pictures, films and music.

const AB_CLOUD_MODELS = ['deepseek-v4-flash', 'doubao-seed-2-0-lite-260428'];
/**
 * A cloud model is offered when it is in the list above and its group is one of these; see
 * isBallOffered.
 */
const AB_CHAT_GROUPS = ['chat', 'vision'];

/**
 * A key that isn't set and a storage that throws both give an empty string, so callers can compare
 * the result without a test for null.
 */
const ballStored = (key: string) => {
  try {
    return localStorage.getItem(key) ?? '';
  } catch {
    return '';
  }
};

const isBallLocal = (id: unknown) => String(id ?? '').startsWith('local:');
const ballThinkKey = (id: string) => `vqr_think_${id}`;
const isBallThinking = (id: string) => ballStored(ballThinkKey(id)) === '1';

/**
 * A cloud model's own name isn't shown, just whether it takes pictures. A local one goes by its
 * name, or by its id if it has none.
 */
function ballModelName({ id, name, capabilities }: BallModel): string {
  if (isBallLocal(id)) return name || id;
  return `云端 · ${capabilities?.vision ? '多模态' : '无多模态'}`;
}

/**
 * Falls back to the cloud list both when the bridge has no getModels and when that call fails.
 */
async function loadModels(): Promise<void> {
  const getModels = vqr()?.getModels;
  if (!getModels) return loadModelsFallback();
  try {
    takeBallModels(await getModels());
  } catch {
    await loadModelsFallback();
  }
}

/**
 * If this fails too, the models from an earlier load stay in the menu.
 */
async function loadModelsFallback(): Promise<void> {
  const getCloudModels = vqr()?.getCloudModels;
  if (!getCloudModels) return;
  try {
    takeBallModels(await getCloudModels());
  } catch {}
}

/**
 * The order matters: the list and the label both read modelSelect.value, so the select has to be
 * filled before they are drawn. Anything but an array counts as no models.
 */
function takeBallModels(models: unknown): void {
  __ab.availableModels = Array.isArray(models) ? models : [];
  syncModelSelectOptions();
  renderBallModelList(__ab.ballModelKind);
  updateBallModelLabel();
}

function syncModelSelectOptions(): void {
  const { modelSelect, availableModels, config } = __ab;
  modelSelect.replaceChildren(
    ...availableModels.filter(({ id }) => id).map(({ id, name }) => new Option(name || id, id)),
  );
  // A select given a value that none of its options has becomes empty. With 'local:a' stored and
  // just 'local:b' on offer, the value is '' here, and the next line takes the first option. The
  // stored choice isn't overwritten by that.
  modelSelect.value = config.modelId || ballStored('llm_model');
  if (!modelSelect.value && modelSelect.options.length > 0) modelSelect.selectedIndex = 0;
}

const ballNotice = (text: string) => abCreate('div', { className: 'ab-model-empty' }, text);

/** All of it can be clicked; the button is there for the keyboard. */
function ballOption(text: string, isActive: boolean, choose: () => void, ...marks: Node[]): HTMLElement {
  // The button has no handler of its own: its click, by mouse or by key, bubbles up to the row, so
  // choose runs once.
  const name = { type: 'button', className: 'ab-model-name', ariaPressed: String(isActive) } as const;
  return abCreate(
    'div',
    { className: `ab-model-option${isActive ? ' active' : ''}`, onclick: choose },
    abCreate('button', name, text),
    ...marks,
  );
}

function ballTextOption(model: BallModel): HTMLElement {
  const { id, capabilities = {} } = model;
  const marks: Node[] = [];
  // Cloud models get no gem, since ballModelName already puts their vision into the text.
  if (isBallLocal(id) && capabilities.vision) {
    marks.push(abCreate('span', { className: 'ab-model-gem', title: '支持看图' }, '💎'));
  }
  if (isBallLocal(id) && capabilities.reasoning) {
    const state = isBallThinking(id) ? '开（点击关闭）' : '关（点击打开）· 想得更深但更慢更贵';
    const members = {
      type: 'button' as const,
      className: 'ab-model-think',
      title: `深度思考：${state}`,
      onclick(event: Event) {
        // Without this the click would reach the row, which picks the model and closes the menu.
        event.stopPropagation();
        toggleBallThink(id);
      },
    };
    marks.push(abCreate('button', members, isBallThinking(id) ? '🧠' : '💤'));
  }
  const choose = () => {
    pickBallModel(id);
    closeBallModelMenu();
  };
  // Active is what the select holds, not the stored id: the two differ when the stored model isn't
  // available.
  return ballOption(ballModelName(model), id === __ab.modelSelect.value, choose, ...marks);
}

/**
 * Local models pass whatever their group. A cloud model has to pass both lists, and one without a
 * group counts as 'chat': 'deepseek-v4-flash' with no group is offered, but not with a group such
 * as 'image'.
 */
const isBallOffered = ({ id, displayGroup = 'chat' }: BallModel) =>
  isBallLocal(id) || (AB_CHAT_GROUPS.includes(displayGroup) && AB_CLOUD_MODELS.includes(id));

interface MediaOption {
  value: string;
  text: string;
  /** Also meant when the choice is only "cloud". */
  isFirstCloud?: boolean;
}

/**
 * A price of 0 is shown, hence the three comparisons instead of a plain truth test. A price of 5
 * without a unit, with '张' as the usual one, gives ' · 5积分/张'.
 */
const ballPrice = ({ price, unit }: CloudEngine, usualUnit: string) =>
  price === undefined || price === null || price === '' ? '' : ` · ${price}积分/${unit || usualUnit}`;

const ballLocalEngines = (engines: LocalEngine[] = []): MediaOption[] =>
  engines.map(({ name, label }) => ({ value: `local:${name}`, text: `💻 本地：${label} · 免费` }));

type MediaSummary = NonNullable<ReturnType<NonNullable<typeof VQRMediaPick>['summary']>>;

/**
 * The values are what VQRMediaPick.set receives and what effAll's choice is compared with. Each
 * kind ends with the empty value, which turns it off, so these lists can't be empty.
 */
const AB_MEDIA_OPTIONS: Record<MediaKind, (summary: MediaSummary) => MediaOption[]> = {
  image: ({ cloud, local }) => [
    ...(cloud.image ? [{ value: 'cloud', text: `☁️ 云端生图${ballPrice(cloud.image, '张')}` }] : []),
    ...ballLocalEngines(local.image),
    { value: '', text: '🚫 不生成图片（LLM 无画图工具）' },
  ],
  video: ({ cloud }) => [
    ...(cloud.video ?? []).map((engine, index) => {
      // The assertion holds because ballMediaOptions, which calls these builders, has tested the
      // global first.
      const tag = VQRMediaPick!.vidLabel?.(engine.name ?? '');
      const text = `☁️ 云端${tag ? ` · ${tag}` : ''}${ballPrice(engine, '秒')}`;
      return { value: `cloud:${engine.id}`, text, isFirstCloud: index === 0 };
    }),
    { value: '', text: '🚫 不生成视频（LLM 可改用代码做）' },
  ],
  music: ({ cloud, local }) => [
    ...(cloud.music ? [{ value: 'cloud', text: `☁️ 云端音乐${ballPrice(cloud.music, '首')}` }] : []),
    ...ballLocalEngines(local.music),
    { value: '', text: '🚫 不生成音乐' },
  ],
};

/**
 * Answers at once in every case: while there is no summary it starts a load, returns a notice, and
 * leaves it to the load's success handler to draw again.
 */
function ballMediaOptions(kind: MediaKind): HTMLElement[] {
  if (typeof VQRMediaPick === 'undefined') return [ballNotice('媒体授权未加载')];
  const summary = VQRMediaPick.summary();
  if (!summary) {
    VQRMediaPick.load?.().then(
      () => {
        // A load that brings nothing must not be asked for again and again.
        if (VQRMediaPick!.summary()) renderBallModelList(__ab.ballModelKind);
        updateBallModelLabel();
      },
      () => {},
    );
    return [ballNotice('加载中…')];
  }
  const choice = VQRMediaPick.effAll()[kind];
  return AB_MEDIA_OPTIONS[kind](summary).map(({ value, text, isFirstCloud }) => {
    // With video engines 'cloud:1' and 'cloud:2', a choice of plain 'cloud' equals neither value,
    // so the flag marks the first. For image and music 'cloud' matches directly.
    const isActive = choice === value || (choice === 'cloud' && isFirstCloud === true);
    const choose = () => {
      pickBallMedia(kind, value);
      closeBallModelMenu();
    };
    return ballOption(isActive ? `✓ ${text}` : text, isActive, choose);
  });
}

/**
 * Remembers the kind, so that later redraws after a load or a choice come back to the same tab.
 */
function renderBallModelList(kind: 'text' | MediaKind = 'text'): void {
  __ab.ballModelKind = kind;
  for (const tab of document.querySelectorAll<HTMLElement>('.ab-model-tab')) {
    tab.classList.toggle('active', tab.dataset['kind'] === kind);
  }
  const options =
    kind === 'text' ? __ab.availableModels.filter(isBallOffered).map(ballTextOption) : ballMediaOptions(kind);
  $('abModelList').replaceChildren(...(options.length > 0 ? options : [ballNotice('暂无可用模型')]));
}

function updateBallModelLabel(): void {
  const id = __ab.modelSelect.value;
  const model = __ab.availableModels.find(candidate => candidate.id === id);
  // Stays undefined for an id that isn't in the list; the next line then shows the bare id, or the
  // prompt if there is none.
  const known = model && `${ballModelName(model)}${isBallThinking(id) ? ' 🧠' : ''}`;
  $('abModelLabel').textContent = known ?? (id || '选择模型');
}

/**
 * The choice goes to three places: the select for this moment, the config, which
 * syncModelSelectOptions reads first when it rebuilds the options, and the storage as its second
 * source. If storing fails, the first two still hold.
 */
function pickBallModel(id: string): void {
  __ab.modelSelect.value = id;
  __ab.config.modelId = id;
  try {
    localStorage.setItem('llm_model', id);
  } catch {}
  updateBallModelLabel();
  renderBallModelList(__ab.ballModelKind);
}

/**
 * Off is the absence of the key, so a model that was never toggled counts as off.
 */
function toggleBallThink(id: string): void {
  if (isBallThinking(id)) localStorage.removeItem(ballThinkKey(id));
  else localStorage.setItem(ballThinkKey(id), '1');
  updateBallModelLabel();
  renderBallModelList(__ab.ballModelKind);
}

/**
 * Sets first and draws afterwards, because the tick comes from what effAll then reports.
 */
function pickBallMedia(kind: MediaKind, value: string): void {
  if (typeof VQRMediaPick === 'undefined') return;
  VQRMediaPick.set(kind, value);
  renderBallModelList(kind);
  updateBallModelLabel();
}

function toggleBallModelMenu(): void {
  const menu = $('abModelMenu');
  menu.hidden = !menu.hidden;
}

function closeBallModelMenu(): void {
  $('abModelMenu').hidden = true;
}

function bindBallModelMenu(): void {
  const button = $('abModelBtn');
  const menu = $('abModelMenu');
  button.addEventListener('click', () => {
    // Not awaited: the menu opens with the models known so far and is redrawn when the answer
    // comes.
    loadModels();
    toggleBallModelMenu();
  });
  for (const tab of menu.querySelectorAll<HTMLElement>('.ab-model-tab')) {
    tab.addEventListener('click', () => renderBallModelList(tab.dataset['kind'] as MediaKind));
  }
  // On its way down: a click inside may replace the very element that was clicked.
  document.addEventListener(
    'click',
    ({ target }) => {
      // The button is exempt because this runs before its own handler: closing here would make the
      // toggle that follows open the menu again.
      if (!menu.contains(target as Node) && !button.contains(target as Node)) closeBallModelMenu();
    },
    true,
  );
}
