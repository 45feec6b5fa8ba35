// Linux only: there the desktop is simulated.
import { beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { clear, get, store } from '../../../../app/modules/main/gui/element-cache';
import * as sentinel from '../../../../app/modules/main/gui/uia-watch';
import uiaTool from '../../../../app/modules/main/tools/rpa_uia';
import { type Control, changeDesktop, setDesktop } from '../../../../standin/desktop/state';
import { putPrograms } from '../../../programs';

const QUOTED = `it's ‘a’ "b" $(c) | 记事本`;
const place = { x: 10, y: 20, width: 100, height: 41 };
const box = (name: string, differences: Partial<Control> = {}): Control => ({
  ...{ controlType: 'Edit', className: 'Edit', name, rect: place },
  ...differences,
});

/** On a busy machine it may take longer to start than a listing waits for it. */
beforeAll(async () => {
  const log = vi.spyOn(console, 'log').mockReturnValue();
  sentinel.ensureAlive();
  await vi.waitFor(() => expect(log).toHaveBeenCalledWith('[uia-watch] sentinel ready'));
});

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  clear();
  const common = { className: 'W', pid: 7, process: 'p', rect: { x: 0, y: 0, width: 500, height: 400 } };
  setDesktop({
    windows: [
      {
        hwnd: 1,
        title: 'Plain',
        ...common,
        controls: [box('', { value: 'typed' }), box('as name'), box('')],
      },
      { hwnd: 2, title: QUOTED, ...common, controls: [box('OK', { controlType: 'Button', className: 'B' })] },
    ],
    foreground: 2,
  });
});

it('numbers the controls of a window and tells text boxes by where their text is', async () => {
  const listing = await uiaTool.run({ windowTitle: 'plain' });
  expect(listing).toMatchObject({
    count: 3,
    totalCount: 3,
    clickable: 3,
    window: { hwnd: '1' },
    click_hint: expect.stringMatching(/^这 3 个元素已编号.*，不用抄坐标；编号有效期 30 秒。$/),
    outcome: 'ok_inferred',
  });
  expect(listing['controls']).toEqual([
    expect.objectContaining({ element_id: 1, isInputBox: true, valueSource: 'value', rect: place, cx: 60 }),
    expect.objectContaining({
      element_id: 2,
      valueSource: 'name',
      inputNote: expect.stringContaining('name 字段'),
    }),
    expect.objectContaining({ element_id: 3, valueSource: 'none' }),
  ]);
  expect(get(2)).toMatchObject({ ok: true, item: { name: 'as name' } });
});

it('lists the one window that a handle names, and no other where it is gone', async () => {
  expect(await uiaTool.run({ hwnd: ' 1 ', windowTitle: QUOTED })).toMatchObject({
    ...{ count: 3, window: { hwnd: '1' }, click_hint: expect.stringContaining('有效期') },
  });
  expect(await uiaTool.run({ hwnd: '9', windowTitle: 'Plain' })).toMatchObject({
    ...{ controls: [], window: null, diagnosis: expect.stringContaining('句柄为 9 ') },
  });
});

it('asks the lister for what the sentinel can not be asked, with any title', async () => {
  const listing = await uiaTool.run({ windowTitle: QUOTED, includeFull: false });
  expect(listing).toMatchObject({
    controls: [{ name: 'OK', windowTitle: QUOTED, element_id: 1 }],
    window: { hwnd: '2' },
    click_hint: expect.stringMatching(/\(\{element_id: N\}\)。$/),
  });
  expect(listing['controls']).not.toEqual([expect.objectContaining({ rect: expect.anything() })]);
});

it('gives no good numbers for a window that moves while it is being listed', async () => {
  vi.spyOn(sentinel, 'list').mockImplementationOnce(async () => {
    changeDesktop(({ windows }) => void Object.assign(windows[0]!.rect, { x: 90 }));
    return { controls: [{ name: 'OK', cx: 550, cy: 30 }] };
  });
  await uiaTool.run({ windowTitle: 'Plain' });
  expect(get(1)).toMatchObject({ ok: false, error: 'WINDOW_MOVED' });
});

it('keeps the numbers that the model has when its caller no longer waits', async () => {
  store([{ name: 'earlier', cx: 1, cy: 1 }]);
  expect(await uiaTool.run({ windowTitle: 'Plain' }, { isCancelled: () => true })).toMatchObject({
    count: 3,
    clickable: 0,
    click_hint: '',
  });
  expect(get(1)).toMatchObject({ item: { name: 'earlier' } });
});

it.each([
  ['echo "__DIAG__: none"; echo "[]"', { count: 0, diagnosis: 'none', clickable: 0, click_hint: '' }],
  ['echo "__DIAG__:none"', { count: 0, diagnosis: 'none', raw: '__DIAG__:none', window: null }],
  ['true', { count: 0, totalCount: 0, window: null }],
  [`echo '{"name":"alone"}'`, { controls: [], count: 0 }],
  [
    `echo '[null,{"cx":-3,"cy":5},{}]'`,
    { controls: [null, { element_id: 2 }, { clickable: false }], clickable: 0 },
  ],
  [
    'echo "__ERROR__: why"; exit 1',
    { error: expect.objectContaining({ message: '执行失败：枚举控件失败: why' }) },
  ],
  ['echo "__ERROR__: why"', { error: expect.objectContaining({ message: '执行失败：why' }) }],
  [
    'echo broken >&2; exit 1',
    { error: expect.objectContaining({ message: '执行失败：枚举控件失败: broken' }) },
  ],
  // Of Windows PowerShell
  [
    `echo '#< CLIXML
<Objs Version="1.1.0.1"><Obj S="progress" RefId="0"><AV>a</AV></Obj><S S="Error">找不到 &lt;a&gt;_x000D__x000A_</S><S S="Error">+ b_x000D__x000A_</S></Objs>' >&2; exit 1`,
    { error: expect.objectContaining({ message: '执行失败：枚举控件失败: 找不到 <a>\r\n+ b' }) },
  ],
])('reads what the lister prints: %s', async (script, result) => {
  vi.spyOn(sentinel, 'list').mockResolvedValue({ controls: [] });
  putPrograms({ powershell: `case "$*" in *-EncodedCommand*) ${script} ;; esac` });
  expect(await uiaTool.run({})).toMatchObject(result);
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});
