// The panel's settings, the editor of the desktop pet, and the start of the page.

const AB_ARMED_MS = 3000;
/**
 * Shorter than the armed time: the warning before a full clear is gone half a second before the
 * second press stops counting.
 */
const AB_MESSAGE_MS = 2500;

function closeDrawers(): void {
  __ab.sessionsDrawer.hidden = true;
  __ab.settingsDrawer.hidden = true;
}

/** Of several buttons or tiles, those that the test picks carry the class. */
function markBallElements(
  selector: string,
  className: string,
  isMarked: (element: HTMLElement) => boolean,
): void {
  for (const element of document.querySelectorAll<HTMLElement>(selector)) {
    element.classList.toggle(className, isMarked(element));
  }
}

/**
 * Loads the pet's configuration at each opening; when it arrives it replaces the draft, and with
 * it any edits that weren't saved.
 */
function openBallSettings(): void {
  __ab.settingsDrawer.hidden = false;
  __ab.sessionsDrawer.hidden = true;
  loadPetConfig();
}

/** Whoever came by the keyboard goes on writing. */
function leaveDrawers(): void {
  // With nothing open, Escape must not move the focus.
  if (__ab.sessionsDrawer.hidden && __ab.settingsDrawer.hidden && $('abModelMenu').hidden) return;
  closeDrawers();
  closeBallModelMenu();
  __ab.inputEl.focus();
}

function bindSettings(): void {
  document.addEventListener('keydown', event => {
    // While an input method is composing, Escape belongs to it and leaves the drawers alone.
    if (event.key === 'Escape' && !event.isComposing) leaveDrawers();
  });
  __ab.settingsBtn.addEventListener('click', openBallSettings);
  vqr()?.onOpenSettings?.(() => {
    // The panel comes first: openPanel also calls the agent's onPanelOpen hook, and a session
    // loaded there with loadSession would close the drawers again.
    ballUI.openPanel();
    openBallSettings();
  });
  __ab.settingsClose.addEventListener('click', closeDrawers);
  __ab.saveSettingsBtn.addEventListener('click', () => {
    persistConfig();
    closeDrawers();
  });
  __ab.pickDirBtn.addEventListener('click', async () => {
    try {
      const path = await vqr()?.pickDir?.();
      // A dialog that yields no path leaves the field as it was.
      if (path) __ab.workDirInput.value = path;
    } catch {}
  });
  // The range fires 'input' while it is being dragged, which gives a live preview, and 'change'
  // once it is let go, which is soon enough to store the value.
  __ab.bubbleBgRange.addEventListener('input', () => applyBubbleBg(__ab.bubbleBgRange.value));
  __ab.bubbleBgRange.addEventListener('change', persistConfig);
  for (const tab of document.querySelectorAll<HTMLElement>('.ab-set-tab')) {
    tab.addEventListener('click', () => {
      markBallElements('.ab-set-tab', 'active', other => other === tab);
      $('abTabBasic').hidden = tab.dataset['tab'] !== 'basic';
      $('abTabPet').hidden = tab.dataset['tab'] !== 'pet';
    });
  }
}

function showPetMsg(text: string): void {
  const line = $('abPetMsg');
  line.textContent = text;
  setTimeout(() => {
    // A newer message must survive the older one's timer: '已保存' at 0 s and '保存失败' at 1 s leave the
    // second on the line when the first timer fires at 2.5 s.
    if (line.textContent === text) line.textContent = '';
  }, AB_MESSAGE_MS);
}

/** The pet under edit, whole: every scheme is there. */
function ensurePetDraft(): PetConfig {
  const { petDraft, petScheme } = __ab;
  // Empty schemes lie beneath the draft's own: a draft with just 'custom' gains an empty
  // 'default'. The draft's scheme objects are taken over, not copied, so changes made to them last
  // from call to call.
  const schemes = Object.assign({ default: emptyStates(), custom: emptyStates() }, petDraft?.schemes);
  // Later entries win: the draft's mode and active replace the defaults, and the completed schemes
  // replace the draft's.
  __ab.petDraft = { mode: 'card', active: petScheme, ...petDraft, schemes };
  return __ab.petDraft;
}

/**
 * Gives the live object inside the draft. Adding and deleting change it in place, and saveBallPet
 * sends it.
 */
const ballShownScheme = () => ensurePetDraft().schemes[__ab.petScheme];

/**
 * A selection is an id together with a state, so the same card under two states can be told apart.
 * Both are null when nothing is selected.
 */
function selectBallPetCard(id: string | null, state: PetState | null): void {
  __ab.petSelectedId = id;
  __ab.petSelectedState = state;
}

const isBallTileSelected = ({ dataset }: HTMLElement) =>
  dataset['id'] === __ab.petSelectedId && dataset['state'] === __ab.petSelectedState;

function ballPetTile({ id, type, name, url, path }: PetCard, state: PetState): HTMLElement {
  const src = url || path;
  // The video is muted because browsers may refuse to autoplay one with sound.
  const picture =
    type === 'video'
      ? abCreate('video', { src, muted: true, loop: true, autoplay: true, playsInline: true })
      : abCreate('img', { src, alt: name });
  const tile = abCreate('button', { type: 'button', className: 'ab-pet-card', title: name }, picture);
  // Has to come before the next line, whose test reads id and state from the dataset.
  Object.assign(tile.dataset, { id, state });
  tile.classList.toggle('selected', isBallTileSelected(tile));
  // A second click on the selected tile clears the selection. All tiles are then marked anew,
  // since the one selected before may be in another state's grid.
  tile.addEventListener('click', () => {
    if (isBallTileSelected(tile)) selectBallPetCard(null, null);
    else selectBallPetCard(id, state);
    markBallElements('.ab-pet-card', 'selected', isBallTileSelected);
  });
  return tile;
}

function renderPetGrid(state: PetState): void {
  const grid = document.querySelector(`.ab-pet-grid[data-state="${state}"]`);
  const tiles = (ballShownScheme()[state] ?? []).map(card => ballPetTile(card, state));
  const placeholder = abCreate('span', { className: 'ab-pet-none' }, '尚未上传卡片');
  grid?.replaceChildren(...(tiles.length > 0 ? tiles : [placeholder]));
}

function renderAllPetGrids(): void {
  for (const state of __ab.STATES) renderPetGrid(state);
}

/**
 * The scheme is set before the grids are drawn because they read it through ballShownScheme. The
 * selection is dropped because it referred to a card of the scheme shown before.
 */
function showBallPetScheme(scheme: PetSchemeName): void {
  __ab.petScheme = scheme;
  markBallElements('.ab-pet-scheme', 'active', ({ dataset }) => dataset['scheme'] === scheme);
  selectBallPetCard(null, null);
  renderAllPetGrids();
}

async function loadPetConfig(): Promise<void> {
  const getPetConfig = vqr()?.getPetConfig;
  if (!getPetConfig) return renderAllPetGrids();
  try {
    __ab.petDraft = await getPetConfig();
    // Anything but 'custom', a missing configuration included, shows the default scheme.
    showBallPetScheme(__ab.petDraft?.active === 'custom' ? 'custom' : 'default');
  } catch {
    // The draft from before is still there after a failed call, and the grids are drawn from it.
    renderAllPetGrids();
  }
}

/**
 * Changes the draft alone; the card isn't passed to setPetConfig until saveBallPet runs. A picker
 * that returns no card changes nothing.
 */
async function addBallPetCard(state: PetState): Promise<void> {
  try {
    const card = await vqr()?.pickPetCard?.();
    if (!card?.id) return;
    // Read after the picker has answered, so the card goes to the scheme shown at that moment.
    const scheme = ballShownScheme();
    scheme[state] = [...(scheme[state] ?? []), card];
    renderPetGrid(state);
  } catch {}
}

async function saveBallPet(): Promise<void> {
  const setPetConfig = vqr()?.setPetConfig;
  if (!setPetConfig) return;
  // Saving also makes the scheme on view the active one.
  const draft = Object.assign(ensurePetDraft(), { mode: 'card', active: __ab.petScheme });
  try {
    const saved = await setPetConfig(draft);
    showPetMsg('已保存');
    // What the bridge returns takes precedence over the draft; the draft serves if it returns
    // nothing.
    ballUI.applyPetConfig(saved || draft);
  } catch {
    showPetMsg('保存失败');
  }
}

/** The selected card; without one the whole scheme, after a second press. */
function deleteBallPetCards(): void {
  const scheme = ballShownScheme();
  const { petSelectedId, petSelectedState } = __ab;
  // A selection takes precedence over an armed reset, so a press with a card selected removes that
  // card and leaves the rest.
  if (petSelectedId && petSelectedState) {
    scheme[petSelectedState] = scheme[petSelectedState].filter(({ id }) => id !== petSelectedId);
    selectBallPetCard(null, null);
    renderAllPetGrids();
    showPetMsg('已删除选中卡片');
  } else if (__ab.petResetArmed) {
    // Fills the same object instead of replacing it, because the draft refers to it.
    Object.assign(scheme, emptyStates());
    __ab.petResetArmed = false;
    renderAllPetGrids();
    showPetMsg('已清空当前套系');
  } else {
    __ab.petResetArmed = true;
    showPetMsg('再点一次「删除」将清空当前套系全部卡片');
    // Disarms by itself: a second press after 2 s clears the scheme, one after 4 s merely arms it
    // again.
    setTimeout(() => {
      __ab.petResetArmed = false;
    }, AB_ARMED_MS);
  }
}

function bindPetSettings(): void {
  for (const button of document.querySelectorAll<HTMLElement>('.ab-pet-scheme')) {
    button.addEventListener('click', () => showBallPetScheme(button.dataset['scheme'] as PetSchemeName));
  }
  for (const button of document.querySelectorAll<HTMLElement>('.ab-pet-add')) {
    button.addEventListener('click', () => addBallPetCard(button.dataset['state'] as PetState));
  }
  $('abPetSave').addEventListener('click', saveBallPet);
  $('abPetDelete').addEventListener('click', deleteBallPetCards);
  for (const input of [__ab.inputEl, __ab.quickInput]) {
    // Spaces alone don't count as typing. Both the panel's input and the quick box drive the pet.
    input.addEventListener('input', () => ballUI.setPetState(input.value.trim() ? 'typing' : 'idle'));
  }
}

/** The media engines are those of the main window's user. */
async function loadBallMediaEngines(): Promise<void> {
  // Without a login no load is started. The global is tested with typeof because a bare mention
  // would throw if its script isn't there.
  if (!(await takeBallLogin()) || typeof VQRMediaPick === 'undefined') return;
  try {
    await VQRMediaPick.load?.();
    // The text tab shows nothing of the media engines, so it needs no redraw.
    if (__ab.ballModelKind !== 'text') renderBallModelList(__ab.ballModelKind);
    updateBallModelLabel();
  } catch {}
}

function init(): void {
  // First, so that the first message is rendered into the ball's own elements.
  initMainChainAdapter();
  loadDefaultWorkDir();
  // These wait for the configuration: the model select reads config.modelId, and resumeLastSession
  // looks for config.lastSessionId.
  loadConfig(() => {
    loadModels();
    loadBallMediaEngines();
    resumeLastSession();
  });

  bindImgBtn();
  bindSettings();
  bindBallModelMenu();
  bindPetSettings();
  bindQuick();
  bindQuickPaste();

  __ab.inputEl.addEventListener('keydown', event => {
    // Shift+Enter stays a line break, and an Enter that confirms an input method's suggestion must
    // not send the half-written text.
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    send();
  });
  __ab.sendBtn.addEventListener('click', send);
  // In time for the question that is about to be written.
  for (const input of [__ab.inputEl, __ab.quickInput]) input.addEventListener('focus', takeBallLogin);
}

// These two are bound as soon as the script runs, outside init.
__ab.sessionsBtn.addEventListener('click', openSessions);
__ab.newSessionBtn.addEventListener('click', newSession);
__abTryInit();
