import { expect, it } from 'vitest';
import type { RecordingEvent, StepView } from '../../../app/channels/recorder';
import { openPage } from './open-page';

const session = (steps: Partial<StepView>[], members: object = {}) => ({
  success: true,
  name: '未命名脚本',
  editing: false,
  description: '',
  steps: steps.map((step, index) => ({ index: index + 1, action: 'click', ...step })),
  ...members,
});

async function openPanel(pending: object = { success: false }, answers: Record<string, unknown> = {}) {
  const panel = await openPage('panel', '', { 'rpa-get-session': pending, ...answers });
  const { page } = panel;
  const text = (selector: string) => page.textContent(selector);
  await expect.poll(() => text('#version')).not.toContain('加载中');
  await panel.sent();
  return {
    ...panel,
    text,
    tell: (message: RecordingEvent) => panel.push('rpa-recording-event', message),
    rows: () => page.locator('#steps li .what').allTextContents(),
    tool: (row: number, action: string) => page.click(`#steps li:nth-child(${row}) [value=${action}]`),
    /** Status, whether a recording can be started, and whether it can be tried and saved. */
    state: async () => [
      await text('#status'),
      await page.isVisible('#start'),
      await page.isEnabled('#test'),
      await page.isEnabled('#save'),
    ],
  };
}

const newStep = (index: number, members: object = {}): RecordingEvent => ({
  event: 'step',
  data: {
    index,
    action: 'click',
    tray: false,
    total: index,
    x: 812.7,
    y: 40,
    windowTitle: '微信',
    ...members,
  },
});
const started = (baseIndex: number, version = 'v'): RecordingEvent => ({
  event: 'started',
  data: { name: 'a', version, baseIndex },
});
const stopped: RecordingEvent = { event: 'stopped', data: { name: 'a', count: 1 } };

it('follows a recording from the first step to the last', async () => {
  const { page, text, tell, rows, state, sent, answer } = await openPanel();
  expect(await state()).toEqual(['未开始', true, false, false]);
  expect(await text('#steps')).toBe('还没有步骤。点「开始录制」后，按 Ctrl 一步步添加。');
  await page.click('#start');
  await tell(started(0, ''));
  expect(await state()).toEqual(['● 录制中… (旧进程未重启)', false, false, false]);

  await tell({
    event: 'custom-tip',
    data: { html: '<b>锁定</b>「&lt;i&gt;」<img src=x onerror="sent.push(1)"><br>好' },
  });
  expect(await page.innerHTML('#tip')).toBe('<b>锁定</b>「&lt;i&gt;」<br>好');
  await tell({ event: 'custom-tip', data: { html: '' } });
  expect(await page.isVisible('#tip')).toBe(false);

  const element = { name: '<b>发送</b>', controlType: 'ControlType.Button' } as never;
  await tell(newStep(1, { element, delayBefore: 800 }));
  await tell({ event: 'step-anchor', data: { index: 1, anchorBase64: 'UE5H', windowTitle: '' } });
  await tell({ event: 'step-anchor', data: { index: 9, anchorBase64: 'UE5H', windowTitle: '' } });
  expect(await rows()).toEqual(['⏬寻找 5格×5次 · 微信 @ 812,40元素 Button「<b>发送</b>」+0.8s']);
  expect(await page.getAttribute('#steps img', 'src')).toBe('data:image/png;base64,UE5H');
  expect(await page.locator('#steps button').count()).toBe(0);
  expect(await state()).toEqual(['● 录制中… 1 步', false, false, false]);

  await page.click('#stop');
  expect(await sent()).toEqual([['rpa-start-recording'], ['rpa-stop-recording']]);
  await answer('rpa-get-session', session([{}, {}], { name: '朋友圈/点赞.json' }));
  await tell(stopped);
  await expect.poll(() => text('#count')).toBe('共 2 步');
  expect(await state()).toEqual(['✓ 录制完成', true, true, true]);
  expect(await page.inputValue('#name')).toBe('点赞');

  await tell(started(2));
  await tell(newStep(3));
  expect(await rows()).toHaveLength(3);
  await tell(started(0));
  expect(await rows()).toHaveLength(0);
});

it('builds only the rows that change', async () => {
  const { page, tell, tool } = await openPanel(session([{}, { action: 'type' }, {}]));
  const built = () =>
    page.evaluate(() => {
      const rows = [...document.querySelectorAll('#steps li')];
      const isNew = rows.map(row => !row.classList.contains('seen'));
      for (const row of rows) row.classList.add('seen');
      return isNew.flatMap((isBuilt, index) => (isBuilt ? index + 1 : []));
    });
  expect(await built()).toEqual([1, 2, 3]);
  await tell(newStep(4));
  expect(await built()).toEqual([3, 4]);
  await tell({ event: 'step-anchor', data: { index: 1, anchorBase64: 'UE5H', windowTitle: '' } });
  expect(await built()).toEqual([1]);
  await tool(2, 'text');
  await tool(4, 'delay');
  expect(await built()).toEqual([2, 4]);
});

it('adds steps by its own buttons, and says why when it cannot', async () => {
  const { page, text, tell, state, sent, answer } = await openPanel();
  await page.click('#wait');
  expect(await text('#toast')).toBe('⏱ 已插入延时 1 秒');
  await tell(newStep(1, { action: 'wait', ms: 1000 }));
  expect(await text('#steps li .what')).toBe('1 秒');
  expect(await state()).toEqual(['未开始', true, false, false]);
  await answer('rpa-keycap-open', { success: false });
  await page.click('#keys');
  expect(await text('#toast')).toBe('❌ 打开键盘捕获失败');
  await answer('rpa-start-recording', { success: false, error: '已在录制中' });
  await page.click('#start');
  expect(await text('#toast')).toBe('❌ 已在录制中');
  await page.clock.runFor(2000);
  expect(await page.isVisible('#toast')).toBe(false);
  await page.click('#close');
  expect(await sent()).toEqual([
    ['rpa-adhoc-step', { action: 'wait', ms: 1000 }],
    ['rpa-keycap-open'],
    ['rpa-start-recording'],
    ['rpa-cancel-session'],
    ['rpa-close-panel'],
  ]);
});

const notify = {
  appearAct: 'notify_llm',
  notifyAttach: 'image',
  notifyPrompt: '朋友圈有互动了去看看谁点的赞',
};
it.each([
  [{ action: 'type' }, '(空文本)'],
  [{ action: 'wait_image', tray: true, absX: 5 }, '最长 10 秒 @ 5,0（托盘）'],
  [
    { action: 'scroll', scrollDir: 'up', scrollAmount: 4, scrollAmtMin: 0.5, windowTitle: 'E' },
    '滚轮 ↑上 4趟×0.5~0.5格 · E',
  ],
  [{ action: 'move', absX: -3.9, absY: 2 }, '移动到 -3,2'],
  [
    {
      action: 'ocr',
      sendImage: true,
      dialogSort: true,
      anchorBase64: 'UE5H',
      customAnchor: true,
      windowTitle: 'E',
    },
    '🖼️截图喂模型 · 💬对话分拣 · ⏬寻找 5格×5次 · 📷自定义锚点 · E @ 0,0',
  ],
  [{ action: 'image' }, '🖼️图片识别 ·  @ 0,0'],
  [
    {
      action: 'wait_element',
      ...notify,
      waitAct: { type: 'anchor', action: 'rightclick' },
      windowTitle: 'E',
    },
    '⏳点锚点图·右键 × 最多20次 · 出现→🤖通知AI·带截图·守到就停「朋友圈有互动了去看看谁点…」 · E',
  ],
  [
    { action: 'wait_element', scrollFindMax: 7, waitAct: { type: 'scroll', dir: 'up' }, appearAct: 'none' },
    '⏳滚动↑5格 × 最多7次 · 出现→只等不动手 · ',
  ],
] as [Partial<StepView>, string][])('describes %j', async (step, description) => {
  const { rows } = await openPanel(session([step]));
  expect(await rows()).toEqual([description]);
});

it('changes a step and keeps what was typed when others arrive', async () => {
  const { page, text, tell, rows, tool, sent, answer } = await openPanel(
    session([{ action: 'type', text: '你好' }, { action: 'ocr' }, { delayBefore: 800 }]),
  );
  const toolsOf = (row: number) =>
    page
      .locator(`#steps li:nth-child(${row}) button`)
      .evaluateAll(all => all.map(each => (each as HTMLButtonElement).value));
  expect([await toolsOf(1), await toolsOf(2), await toolsOf(3)]).toEqual([
    ['text', 'delay', 'delete', 'down'],
    ['dialogSort', 'sendImage', 'delay', 'delete', 'up', 'down'],
    ['scrollfind', 'delay', 'delete', 'up'],
  ]);

  await tool(1, 'text');
  await page.fill('#steps textarea', ' 早上好 ');
  await tell(newStep(4));
  await tool(1, 'confirm');
  await tell({
    event: 'step-updated',
    data: { index: 1, step: { action: 'type', text: ' 早上好 ', ms: undefined } },
  });
  expect((await rows())[0]).toBe(' 早上好 ');

  await tool(3, 'delay');
  expect(await page.inputValue('#steps input')).toBe('0.8');
  await page.fill('#steps input', '1.25');
  await tool(3, 'confirm');

  await tool(2, 'dialogSort');
  expect(await page.getAttribute('[value=dialogSort]', 'aria-pressed')).toBe('true');
  expect(await text('#toast')).toBe('💬 已开对话分拣（回放产出【对方】/【我】）');
  await tool(2, 'delay');
  await answer('rpa-delete-session-step', session([{ action: 'ocr' }]));
  await tool(1, 'delete');
  await expect.poll(() => text('#count')).toBe('共 1 步');
  expect(await page.isVisible('.editor')).toBe(false);
  expect(await sent()).toEqual([
    ['rpa-edit-session-step', 1, { text: ' 早上好 ' }],
    ['rpa-edit-session-step', 3, { delayBefore: 1250 }],
    ['rpa-edit-session-step', 2, { dialogSort: true }],
    ['rpa-delete-session-step', 1],
  ]);
});

it.each([
  [
    ['0', '0.3', '', 'x', ''],
    [5, 0.5, 0.5, 0, 0],
  ],
  [
    ['80', '4', '2', '500', '0'],
    [50, 2, 4, 500, 500],
  ],
  [
    ['2.7', '1', '60', '900', '100'],
    [2, 1, 50, 100, 900],
  ],
] as [string[], number[]][])('reads the scroll settings %j as %j', async (typed, values) => {
  const { page, tool, sent } = await openPanel(session([{}]));
  await tool(1, 'scrollfind');
  for (const [index, text] of typed.entries()) {
    await page.locator('#steps input').nth(index).fill('');
    await page.keyboard.type(text);
  }
  await tool(1, 'confirm');
  const [scrollFindMax, scrollAmtMin, scrollAmtMax, scrollGapMin, scrollGapMax] = values;
  expect(await sent()).toEqual([
    ['rpa-edit-session-step', 1, { scrollFindMax, scrollAmtMin, scrollAmtMax, scrollGapMin, scrollGapMax }],
  ]);
});

it('tries a recording and shows what it read', async () => {
  const { page, text, state, answer } = await openPanel(session([{}], { editing: true }), {
    'rpa-test-run-session': {
      success: true,
      ok: 1,
      total: 1,
      texts: [{ dialog: '【我】在' }, { label: '聊天', text: null, imageBase64: 'UE5H' }],
    },
  });
  await page.click('#test');
  await expect.poll(() => text('#toast')).toBe('✅ 试运行完成 1/1 步；读取文字 2 段：\n· 【我】在\n· ');
  expect(await page.locator('figure').allTextContents()).toEqual(['聊天 截图']);
  expect(await state()).toEqual(['✏️ 编辑模式', true, true, true]);
  const outcomes = [
    [{ success: false, ok: 1, total: 3 }, '⚠️ 试运行 1/3 步成功，有失败步'],
    [null, '❌ 试运行失败'],
    ['fails', '❌ 试运行异常中断'],
  ] as const;
  for (const [reply, words] of outcomes) {
    await answer('rpa-test-run-session', reply);
    await page.click('#test');
    await expect.poll(() => text('#toast')).toBe(words);
  }
});

it('saves under a clean name, and insists on a description', async () => {
  const { page, text, state, sent, answer } = await openPanel(session([{}], { name: '朋友圈/点赞' }), {
    'rpa-list-folders': { success: true, folders: ['日报', '朋友圈'] },
  });
  expect(await state()).toEqual(['✓ 录制完成', true, true, true]);
  await page.click('#save');
  await expect.poll(() => page.inputValue('#folder')).toBe('朋友圈');
  const confirm = async () => {
    await page.click('#form [type=submit]');
    return text('#toast');
  };
  await page.fill('#name', '  ');
  expect(await confirm()).toBe('名称不能为空');
  await page.fill('#name', 'a b.c');
  await page.selectOption('#folder', '__new__');
  expect(await confirm()).toBe('新文件夹名不能为空');
  await page.fill('#newFolder', '周 报');
  expect(await confirm()).toBe('说明不能为空——写一句"这个脚本能干什么"');
  await page.keyboard.type(' 发周报 ');
  await answer('rpa-save-session', { success: false, error: '磁盘已满' });
  expect(await confirm()).toBe('❌ 磁盘已满');
  await answer('rpa-save-session', { success: true });
  expect(await confirm()).toBe('✅ 已保存：周_报/a_b_c');
  const save = ['rpa-save-session', 'a_b_c', '周_报', '发周报'];
  expect(await sent()).toEqual([['rpa-list-folders'], save, save, ['rpa-close-panel']]);
});
