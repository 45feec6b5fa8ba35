import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { app, BrowserWindow, type Rectangle, screen } from 'electron';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { PetCard, PetConfig } from '../../../../app/channels/assistant';
import { register } from '../../../../app/modules/main/ipc/assistant-ball';
import type { OverlayDeps } from '../../../../app/modules/main/ipc/deps';
import type { BrowserWindow as StandinWindow } from '../../../../standin/electron/browser-window';
import { preparedAnswers, shownDialogs } from '../../../../standin/electron/dialog';
import { shownMenus } from '../../../../standin/electron/menu';
import { channels, request, send } from '../../../channels';

const mainWindow = new BrowserWindow();
vi.spyOn(Object.getPrototypeOf(mainWindow.webContents), 'loadURL').mockResolvedValue(undefined);
register({ channels, mainWindow } as unknown as OverlayDeps);

const ball = () => BrowserWindow.getAllWindows().find(window => window !== mainWindow);
const place = () => ball()!.getBounds();
const wishes = () => (ball() as unknown as StandinWindow).wishes;
const pointAt = (x: number, y: number) => vi.spyOn(screen, 'getCursorScreenPoint').mockReturnValue({ x, y });
const useWorkArea = (workArea: Rectangle) =>
  vi
    .spyOn(screen, 'getPrimaryDisplay')
    .mockReturnValue({ workArea, bounds: workArea, scaleFactor: 1 } as Electron.Display);
const setSize = (width: unknown, height?: unknown) =>
  send(undefined, 'assistant-ball-set-bounds', { width, height });

describe('the window', () => {
  beforeEach(async () => {
    useWorkArea({ x: 0, y: 0, width: 1920, height: 1040 });
    await request('assistant-ball-show');
  });
  afterEach(() => ball()?.destroy());

  it('comes up at the bottom right, above all others, and leaves mouse and keyboard to the user', async () => {
    expect(place()).toEqual({ x: 1816, y: 936, width: 80, height: 80 });
    expect(wishes()).toEqual({ alwaysOnTop: true, level: 'top-most', ignoresMouse: true });
    expect([ball()!.isVisible(), ball()!.isFocused()]).toEqual([true, false]);
    expect(await request('assistant-ball-toggle')).toBe(false);
    expect(ball()!.isVisible()).toBe(false);
    expect(await request('assistant-ball-toggle')).toBe(true);
    expect(BrowserWindow.getAllWindows()).toHaveLength(2);
  });

  it('keeps its page, whose bridge runs tools', () => {
    const own = vi.mocked(ball()!.webContents.loadURL).mock.lastCall![0];
    expect(own).toMatch(/^file:.*\/renderer\/assistant-ball\.html\?ball=1$/);
    const withAllTools = own.replace('ball=1', '');
    const follow = (url: string) => {
      const event = { url, preventDefault: vi.fn() };
      ball()!.webContents.emit('will-navigate', event);
      return event.preventDefault.mock.calls.length > 0;
    };
    expect([own, withAllTools, 'https://elsewhere.example/'].map(follow)).toEqual([true, true, true]);
  });

  it('grows from its bottom right corner, and stops at the edges of the screen', () => {
    setSize(384, 576);
    expect(place()).toEqual({ x: 1512, y: 440, width: 384, height: 576 });
    for (const [width, height] of [[Number.NaN, 80], [80], ['80', 80]]) setSize(width, height);
    expect(place()).toMatchObject({ x: 1512, width: 384 });
    setSize(80, 80);
    pointAt(1850, 950);
    send(undefined, 'assistant-ball-drag-start');
    pointAt(54, 950);
    send(undefined, 'assistant-ball-drag-move');
    expect(place()).toEqual({ x: 20, y: 936, width: 80, height: 80 });
    setSize(384, 576);
    expect(place()).toMatchObject({ x: 0, width: 384 });
    setSize(80, 80);
    expect(place()).toMatchObject({ x: 304, y: 936 });
  });

  it('follows the pointer at its own size, whatever size the system reports', () => {
    setSize(384, 576);
    vi.spyOn(ball()!, 'getBounds').mockReturnValue({ x: 1512, y: 440, width: 480, height: 720 });
    pointAt(1600, 500);
    send(undefined, 'assistant-ball-drag-start');
    const setBounds = vi.spyOn(ball()!, 'setBounds');
    for (const [x, y] of [
      [1500.4, 420],
      [5000, 5000],
      [-5000, -5000],
    ] as const) {
      pointAt(x, y);
      send(undefined, 'assistant-ball-drag-move');
    }
    expect(setBounds.mock.calls.map(([bounds]) => bounds)).toEqual([
      { x: 1412, y: 360, width: 384, height: 576 },
      { x: 1536, y: 464, width: 384, height: 576 },
      { x: 0, y: 0, width: 384, height: 576 },
    ]);
  });

  it('comes back to the screen when displays change', () => {
    useWorkArea({ x: 0, y: 0, width: 1280, height: 680 });
    (screen as unknown as NodeJS.EventEmitter).emit('display-metrics-changed');
    expect(place()).toEqual({ x: 1200, y: 600, width: 80, height: 80 });
  });

  it('hands the mouse over as its page asks', () => {
    send(undefined, 'assistant-ball-set-ignore-mouse', false);
    expect(wishes().ignoresMouse).toBe(false);
    send(undefined, 'assistant-ball-set-ignore-mouse', 1);
    expect(wishes().ignoresMouse).toBe(true);
  });

  it('goes with a page that dies, and comes back when asked', async () => {
    send(undefined, 'assistant-ball-set-ignore-mouse', false);
    ball()!.webContents.emit('render-process-gone');
    expect(ball()).toBeUndefined();
    await request('assistant-ball-show');
    expect([ball()!.isVisible(), wishes().ignoresMouse]).toEqual([true, true]);
  });
});

describe('what the main page knows', () => {
  /** A page that runs scripts as the real one would, with these globals. */
  function showPage(globals: Record<string, unknown>, stored: Record<string, string> = {}) {
    const page = {
      location: { origin: 'https://cloud.example' },
      localStorage: { getItem: (key: string) => stored[key] ?? null },
      ...globals,
    };
    const run = async (script: string) =>
      new Function(...Object.keys(page), `return ${script}`)(...Object.values(page));
    vi.spyOn(mainWindow.webContents, 'executeJavaScript').mockImplementation(run);
  }

  it('lists its models, local ones only where they are of use', async () => {
    showPage({});
    expect(await request('assistant-ball-get-models')).toEqual([]);
    showPage({ availableModels: [{ id: 'local:a' }, { id: 'b', name: 'B', modelCategory: 'vision' }] });
    expect(await request('assistant-ball-get-models')).toEqual([
      { id: 'local:a', name: 'local:a', capabilities: {}, displayGroup: 'chat' },
      { id: 'b', name: 'B', capabilities: {}, displayGroup: 'vision' },
    ]);
    expect(await request('assistant-ball-get-cloud-models')).toEqual([
      { id: 'b', name: 'B', capabilities: {} },
    ]);
  });

  it('tells the login, and nothing when the page fails', async () => {
    const apiBase = 'https://cloud.example';
    showPage({}, { auth_token: 't', user: '{"id":1}' });
    expect(await request('assistant-ball-get-api-info')).toEqual({ apiBase, token: 't', user: { id: 1 } });
    showPage({ token: 'global' }, { user: 'no JSON' });
    expect(await request('assistant-ball-get-api-info')).toEqual({ apiBase, token: 'global', user: null });
    vi.spyOn(mainWindow.webContents, 'executeJavaScript').mockRejectedValue(new Error('gone'));
    expect(await request('assistant-ball-get-api-info')).toEqual({ apiBase: '', token: '', user: null });
    expect(await request('assistant-ball-get-models')).toEqual([]);
  });
});

describe('settings', () => {
  const file = () => join(app.getPath('userData'), 'ball-config.json');

  it('start with defaults, and take over what old files know', async () => {
    expect(await request('assistant-ball-get-config')).toEqual({
      modelId: '',
      systemPrompt: '',
      workDir: '',
      permissionLevel: 'full',
      moodDriven: true,
      humanizeMode: '',
      ttsVoice: '',
      anims: null,
    });
    expect(existsSync(file())).toBe(false);
    writeFileSync(file(), '{"toolsReadOnly":true,"moodDriven":"false"}');
    expect(await request('assistant-ball-get-config')).toMatchObject({ permissionLevel: 'partial' });
    await request('assistant-ball-set-config', { modelId: 'm' });
    expect(JSON.parse(readFileSync(file(), 'utf8'))).toEqual({
      modelId: 'm',
      permissionLevel: 'partial',
      moodDriven: true,
      humanizeMode: '',
      ttsVoice: '',
      anims: null,
    });
  });

  it('change only where a page says something that makes sense', async () => {
    const first = {
      moodDriven: false,
      humanizeMode: 'keypress',
      anims: { a: 1 },
      ttsVoice: 'v',
      bubbleBg: 60,
    };
    await request('assistant-ball-set-config', first);
    const nonsense = {
      moodDriven: 'true',
      humanizeMode: '',
      anims: [],
      bubbleBg: '5',
      permissionLevel: 'all',
    };
    await request('assistant-ball-set-config', { ...nonsense, unknown: 1, ttsVoice: '', lastSessionId: 's' });
    await request('assistant-ball-set-config', 'nothing');
    const stored = await request('assistant-ball-get-config');
    expect(stored).toMatchObject({ ...first, ttsVoice: '', lastSessionId: 's', permissionLevel: 'partial' });
    expect(stored).not.toHaveProperty('unknown');
  });
});

it('keeps damaged settings beside the new ones, and says when nothing could be stored', async () => {
  const folder = app.getPath('userData');
  for (const name of ['ball-config.json', 'pet-config.json']) writeFileSync(join(folder, name), '{"mine":');
  await request('assistant-ball-set-config', { modelId: 'm' });
  await request('assistant-ball-set-pet-config', {});
  const kept = readdirSync(folder).filter(name => name.includes('.broken-'));
  expect(kept.map(name => readFileSync(join(folder, name), 'utf8'))).toEqual(['{"mine":', '{"mine":']);

  for (const name of ['ball-config.json', 'pet-config.json']) {
    rmSync(join(folder, name));
    mkdirSync(join(folder, name));
  }
  expect(await request('assistant-ball-set-config', { modelId: 'm' })).toMatchObject({ modelId: '' });
  await expect(request('assistant-ball-set-pet-config', {})).rejects.toThrow();
  for (const name of ['ball-config.json', 'pet-config.json']) rmSync(join(folder, name), { recursive: true });
});

describe('the pet', () => {
  const card = (differences: object = {}) =>
    ({ id: 'c', type: 'image', name: 'n', path: '/p.png', ...differences }) as PetCard;
  const idsOf = ({ schemes }: PetConfig, scheme: 'default' | 'custom', state: 'idle' | 'hover') =>
    schemes[scheme][state].map(({ id }) => id);

  it('shows the films that come with the program until the user changes it', async () => {
    const pet = await request('assistant-ball-get-pet-config');
    const cards = Object.values(pet.schemes.default).flat();
    expect(cards).toHaveLength(6);
    expect(cards[0]).toEqual({
      id: 'default_idle_1',
      type: 'video',
      name: '睡觉(2)',
      path: '',
      url: 'pet-default/睡觉(2).mp4',
    });
  });

  it('keeps only cards that can be shown, and its page hears of them', async () => {
    await request('assistant-ball-show');
    const pushed = vi.spyOn(ball()!.webContents, 'send');
    const bad = [card({ id: '' }), card({ type: 'gif' }), card({ path: '' }), null];
    const pet = await request('assistant-ball-set-pet-config', {
      active: 'custom',
      schemes: { default: { idle: [card()], hover: [] }, custom: { idle: [...bad, card()] }, third: {} },
    });
    expect(idsOf(pet, 'default', 'idle')).toEqual(['c']);
    expect(idsOf(pet, 'default', 'hover')).toEqual(['default_hover_1']);
    expect(idsOf(pet, 'custom', 'idle')).toEqual(['c']);
    expect(idsOf(pet, 'custom', 'hover')).toEqual([]);
    expect(Object.keys(pet.schemes)).toEqual(['default', 'custom']);
    expect(pushed).toHaveBeenCalledWith('assistant-ball-apply-pet', pet);
    const stored = await request('assistant-ball-get-pet-config');
    expect([stored.active, stored.schemes.custom.idle[0]!.url]).toEqual([
      'custom',
      expect.stringMatching(/^file:.*p\.png$/),
    ]);
  });

  it('finds its pictures where the program’s data has moved to', async () => {
    const path = join(app.getPath('userData'), 'pet-cards', 'c_1.png');
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, 'picture');
    const moved = card({ path: '/old/data/pet-cards/c_1.png', url: 'file:///old/data/pet-cards/c_1.png' });
    await request('assistant-ball-set-pet-config', {
      schemes: { custom: { idle: [moved, card()] } },
    } as never);
    const { schemes } = await request('assistant-ball-get-pet-config');
    expect(schemes.custom.idle).toMatchObject([{ path, url: pathToFileURL(path).href }, { path: '/p.png' }]);
  });

  it('takes a copy of a picked picture or film', async () => {
    const folder = mkdtempSync(join(tmpdir(), 'pictures-'));
    const [picture, film] = ['猫.PNG', '跑.MOV'].map(name => join(folder, name)) as [string, string];
    writeFileSync(picture, 'picture');
    writeFileSync(film, 'film');
    preparedAnswers.showOpenDialog = [picture, film, join(folder, 'none.png')]
      .map(path => ({ filePaths: [path] }))
      .concat({ filePaths: [] });
    const first = await request('assistant-ball-pick-pet-card');
    expect(first).toMatchObject({
      type: 'image',
      name: '猫',
      path: expect.stringMatching(/pet-cards.c_\d+_\d+\.png$/),
    });
    expect(readFileSync(first!.path, 'utf8')).toBe('picture');
    expect(await request('assistant-ball-pick-pet-card')).toMatchObject({ type: 'video', name: '跑' });
    expect(await request('assistant-ball-pick-pet-card')).toBeNull();
    expect(await request('assistant-ball-pick-pet-card')).toBeNull();
    expect(shownDialogs.at(-1)!.options).toMatchObject({ title: '选择卡片素材' });
  });

  it('gets its own looks back from the menu, which also opens the settings', async () => {
    expect(await request('assistant-ball-context-menu')).toBe(true);
    const pushed = vi.spyOn(ball()!.webContents, 'send');
    const [restore, settings] = shownMenus.at(-1)!.items;
    settings!.click!();
    expect(pushed).toHaveBeenLastCalledWith('assistant-ball-open-settings');
    restore!.click!();
    const pet = await request('assistant-ball-get-pet-config');
    expect([pet.active, idsOf(pet, 'default', 'idle'), idsOf(pet, 'custom', 'idle')]).toEqual([
      'default',
      ['default_idle_1', 'default_idle_2'],
      [],
    ]);
    expect(pushed).toHaveBeenLastCalledWith('assistant-ball-apply-pet', pet);
  });
});

it('goes with the main window', async () => {
  await request('assistant-ball-show');
  preparedAnswers.showOpenDialog = [{ filePaths: ['/work'] }, { filePaths: [] }];
  expect(await request('assistant-ball-pick-dir')).toBe('/work');
  expect(await request('assistant-ball-pick-dir')).toBe('');
  mainWindow.destroy();
  expect(ball()).toBeUndefined();
  expect(await request('assistant-ball-get-models')).toEqual([]);
});
