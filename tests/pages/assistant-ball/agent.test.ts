// The ball's chat, its answers and sessions, the model menu, and the settings.
import { afterAll, beforeEach, expect, test } from 'vitest';
import { startCloud } from '../../../standin/cloud/server';
import { startBrowser } from '../browser';
import { openBall } from './ball-page';

/**
 * One cloud and one browser serve all tests of the file. Nothing here empties `cloud.received`, so
 * a test that cancels a run must not come before the first one, which compares the complete list
 * of cancellations.
 */
const cloud = await startCloud();
afterAll(() => cloud.close());
const browser = await startBrowser();
const cancels = () =>
  cloud.received.filter(({ path }) => path.endsWith('/cancel-task')).map(({ body }) => body);

type Ball = Awaited<ReturnType<typeof openBall>>;
let ball: Ball;
// The first test has no ball to close yet. Pages of one browser context share their localStorage,
// so a new page isn't necessarily a blank start.
beforeEach(async () => {
  await ball?.page.close();
  ball = await openBall(browser, { cloud });
});

/** An engine that shows a question and never ends by itself. */
const HOLD = 'sendTaskMessage = text => addUserMessage(text, null, null);';
/**
 * Reads the flag and both signs of the button in one go, so that a run can't count as ended while
 * its button still says stop.
 */
const face = () => ball.evaluate('[__ab.running, abSend.textContent, abSend.classList.contains("stop")]');

test('a run begins after the engine has taken the question, and ends once', async () => {
  const { page, evaluate, callsOf, openPanel } = ball;
  await openPanel();
  // This engine resets the button while it is still taking the question. The ball must show the
  // run all the same, so it has to set its own state after the engine's call, not before.
  await evaluate('window.sent = []; sendTaskMessage = (...args) => { sent.push(args); resetSendButton(); }');
  await page.fill('#abInput', ' 你好 ');
  await page.press('#abInput', 'Enter');
  expect(await face()).toEqual([true, '■', true]);
  expect(await evaluate('sent')).toEqual([['你好', null, { skipButton: true, model: 'other-cloud' }]]);
  // The session's id is taken out because it differs in each run; its form is checked apart from
  // the rest.
  const [{ lastSessionId, ...stored }] = (await callsOf('setConfig')).at(-1) as [Record<string, unknown>];
  expect(stored).toEqual({ modelId: 'other-cloud', workDir: '', bubbleBg: 92 });
  expect(lastSessionId).toMatch(/^ball_\d+_[0-9a-z]{1,4}$/);

  await page.fill('#abInput', '再来');
  // During a run the button stops instead of sending. The text typed meanwhile has to stay in the
  // field, since the click further down sends it.
  await page.click('#abSend');
  await page.getByText('已停止当前回复，可重新输入发送').waitFor();
  expect(await face()).toEqual([false, '➤', false]);
  expect(await page.inputValue('#abInput')).toBe('再来');
  expect(await callsOf('cancelTools')).toEqual([['*']]);
  const cancel = { session_id: await evaluate('__ab.currentSessionId') };
  // The request reaches the cloud some time after the click, hence the polling. The list has to be
  // exact: one stop makes one cancellation.
  await expect.poll(cancels).toEqual([cancel]);

  await page.click('#abSend');
  // The conversation changes while its run is still going, and the error comes after that. The
  // second cancellation must name the session in which the question was asked, not the new one,
  // and the late error below must add no third.
  await evaluate(`newSession(); _onStreamReaderError(new Error('lost'), '')`);
  expect(await face()).toEqual([false, '➤', false]);
  await evaluate(`_onStreamReaderError(new Error('late'), '')`);
  await expect.poll(cancels).toEqual([cancel, cancel]);
});

test('the next question is asked for whoever has logged in meanwhile', async () => {
  const { evaluate } = ball;
  // The page took its token and user when it loaded. Showing the quick box must make it ask the
  // bridge again, or the question would go out under the earlier login.
  await evaluate(`vqrBall.getApiInfo = async () => ({ apiBase: API, token: 'other', user: { id: 2 } })`);
  await evaluate('ballUI.showQuick()');
  await expect.poll(() => evaluate('[token, user.id]')).toEqual(['other', 2]);
});

test('a model that is gone gives way to another of the cloud, and one of this machine never does', async () => {
  const { page, evaluate } = ball;
  // A select takes no value that none of its options has, so the missing model gets an option
  // first. The last expression of the script is what evaluate returns.
  const resolve = (id: string) =>
    evaluate(
      `abModelSelect.add(new Option('', '${id}')); abModelSelect.value = '${id}'; _ballResolveModel()`,
    );
  // The order matters: the second call leaves `local:gone` selected, and the questions below are
  // asked with it.
  expect([await resolve('gone'), await resolve('local:gone')]).toEqual(['other-cloud', 'local:gone']);
  await evaluate(`window.sent = []; sendTaskMessage = (...args) => sent.push(args)`);
  await evaluate(`sendLocalModelMessage = undefined; quickChat('秘密')`);
  await page.getByText('主链路未加载').waitFor({ state: 'attached' });
  await evaluate(`sendLocalModelMessage = (...args) => sent.push(args); quickChat('秘密')`);
  // Both engines write to the same list. A single entry, with the model's id in front, shows that
  // the question went to the local engine, and that nothing was handed to the cloud's engine while
  // the local one was absent.
  expect(await evaluate('sent')).toEqual([['local:gone', '秘密', null]]);
});

test('a question without model or engine is answered by the ball', async () => {
  const { page, evaluate } = ball;
  await evaluate(`sendTaskMessage = undefined; ballUI.showQuick(); quickChat('?')`);
  // The message may stand in a part of the page that isn't visible now, so the test waits for its
  // presence and not for its sight.
  await page.getByText('主链路未加载，请重跑启动调试模式.bat').waitFor({ state: 'attached' });
  // List, menu and storage are all emptied, as each could still supply a model. The engine is
  // still absent here, yet the answer speaks of the model: that check comes first.
  await evaluate(`__ab.availableModels = []; syncModelSelectOptions(); localStorage.clear(); quickChat('?')`);
  await page.getByText('请先在设置里选择一个模型。').waitFor({ state: 'attached' });
  expect(await evaluate('__ab.running')).toBe(false);
});

test('the window grows with an answer, and shrinks only after it', async () => {
  const { evaluate, callsOf, followSize } = ball;
  // The run has to stay open, because the window may shrink as soon as it ends.
  await evaluate(`ballUI.showQuick(); ${HOLD} quickChat('?')`);
  expect(await followSize()).toBe('332x200');
  // Each frame one step, and the window has followed before the next.
  const steps = await evaluate<number[]>(`{
    let height = 200;
    Object.defineProperty(window, 'innerHeight', { get: () => height });
    const frames = [];
    window.requestAnimationFrame = frame => frames.push(frame);
    const grow = content => {
      abBubbles.innerHTML = '<p style="height: ' + content + 'px"></p>';
      fitBubbleBounds();
      const steps = [];
      while (frames.length) {
        frames.shift()();
        steps.push(calls.at(-1)[2] - height);
        height = calls.at(-1)[2];
      }
      return steps;
    };
    [...grow(199), ...grow(60)];
  }`);
  // The window needs 152 pixels beside the content, so 199 pixels ask for 351 and leave 151 to
  // grow from 200. The first five steps make 54, then 48 steps of 2 make 96, and the last takes
  // the 1 that is left. The smaller content adds no step, as the run still goes on.
  expect(steps).toEqual([12, 12, 11, 10, 9, ...Array(48).fill(2), 1]);
  await evaluate('finalizeRun(); fitBubbleBounds()');
  // With the run over, 60 + 152 = 212 is asked for in one go. The replaced requestAnimationFrame
  // merely collects frames now, so nothing that waits for one would get here.
  expect((await callsOf('size')).at(-1)).toEqual([332, 212]);
  // Nobody calls fitBubbleBounds this time: the page has to notice by itself that its content has
  // grown, to 160 + 152 = 312.
  await evaluate(`abBubbles.firstElementChild.style.height = '160px'`);
  await expect.poll(async () => (await callsOf('size')).at(-1)).toEqual([332, 312]);
});

test('pasted images wait above the question', async () => {
  const { page, evaluate, callsOf } = ball;
  // The clipboard holds an image and a text at once, as some programs fill it. The prevented
  // default shows that the text isn't inserted beside the image.
  await evaluate(`{
    ballUI.showQuick();
    const data = new DataTransfer();
    data.items.add(new File(['x'], '', { type: 'image/png' }));
    data.items.add('text', 'text/plain');
    const paste = new ClipboardEvent('paste', { clipboardData: data, cancelable: true });
    abQuickInput.dispatchEvent(paste);
    window.isTextDropped = paste.defaultPrevented;
  }`);
  await page.locator('.ab-quick-pill').waitFor();
  // `eA==` is the x of the file in base64. The file has no name, so the ball has to give it one.
  expect(await evaluate('[isTextDropped, __ab.quickAttachments]')).toEqual([
    true,
    [{ source: 'inline', data: 'data:image/png;base64,eA==', mime: 'image/png', name: 'pasted.png' }],
  ]);
  expect((await callsOf('size')).at(-1)![1]).toBeGreaterThan(136);
  await evaluate(`document.querySelector('.ab-quick-pill button').click()`);
  // 136 is the height of the box without attachments, so removing the last image must give back
  // all the room that it took.
  expect((await callsOf('size')).at(-1)).toEqual([332, 136]);
});

test('sessions are listed, opened and, with two clicks, deleted', async () => {
  const { page, evaluate } = ball;
  // Waits for the end of the run before the next session begins; otherwise newSession would come
  // in the middle of an answer, and the order of the list would be uncertain.
  const ask = async (text: string) => {
    await evaluate(`newSession(); __ab.inputEl.value = '${text}'; send()`);
    await expect.poll(() => evaluate('__ab.running')).toBe(false);
    return evaluate<string>('__ab.currentSessionId');
  };
  await ball.openPanel();
  // The refusal lasts until it is cleared, and the cloud is shared, so it would reach later tests
  // too.
  cloud.refusals.set('/api/desktop/ball-sessions', 500);
  await page.click('#abSessionsBtn');
  await page.getByText('历史对话没有取到').waitFor();
  cloud.refusals.clear();
  await page.keyboard.press('Escape');
  expect(await evaluate('abSessions.hidden')).toBe(true);
  const older = await ask('第一个问题');
  await ask('很长的问题'.repeat(10));
  await page.click('#abSessionsBtn');
  const newest = page.locator('.ab-session-preview').first();
  // The question has 10 × 5 = 50 characters, and the preview ends after 40, which is 8 × 5.
  await expect.poll(() => newest.textContent()).toBe('很长的问题'.repeat(8));
  await page.locator('.ab-session-preview').last().click();
  // The last entry is the older session. Opening it must bring back both ids, the ball's own and
  // the one that the cloud knows, so that a further question continues the same conversation.
  expect(await evaluate('[__ab.currentSessionId, _taskSessionId, abSessions.hidden]')).toEqual([
    older,
    `server_${older}`,
    true,
  ]);

  await page.click('#abSessionsBtn');
  await page.locator('.ab-session-more').last().click();
  await page.getByText('删除会话').click();
  await page.getByText('已删除会话').waitFor();
  await expect.poll(() => page.locator('.ab-session-item').count()).toBe(1);
  // A list that can't be loaded again must leave the entries on display instead of emptying them.
  cloud.refusals.set('/api/desktop/ball-sessions', 500);
  await evaluate('loadSessionList()');
  cloud.refusals.clear();
  expect(await page.locator('.ab-session-item').count()).toBe(1);
  // The deleted session was the one opened above. The ball must leave it for a new conversation,
  // or the next question would go to a session that no longer exists.
  await page.getByText('新对话已开始，有什么可以帮你的？').waitFor({ state: 'attached' });
  expect(await evaluate(`[__ab.currentSessionId === '${older}', _taskSessionId]`)).toEqual([false, '']);
});

test('the last conversation comes late without taking away what the user has begun meanwhile', async () => {
  const { evaluate, openPanel } = ball;
  await openPanel();
  await evaluate(`newSession(); quickChat('早先的问题')`);
  await expect.poll(() => evaluate('__ab.running')).toBe(false);
  const last = await evaluate('__ab.currentSessionId');

  /** What is current after `action` was done before the service has answered. */
  const resumeAfter = (action: string) =>
    evaluate(`(async () => {
      const { getToken } = vqrBall;
      const held = new Promise(resolve => { window.goOn = resolve; });
      vqrBall.getToken = () => held.then(getToken);
      const resumed = resumeLastSession();
      vqrBall.getToken = getToken;
      ${action};
      goOn();
      await resumed;
      return [__ab.currentSessionId, __ab.settingsDrawer.hidden];
    })()`);
  await evaluate('newSession()');
  // Opening the settings begins no conversation, so the last one is still resumed, and the drawer
  // must not be closed by that.
  expect(await resumeAfter('abSettingsBtn.click()')).toEqual([last, false]);
  await evaluate('newSession()');
  // The id is noted before the question, which must stay in that session. The run is ended before
  // the service answers, so looking for a running answer wouldn't be enough to keep the
  // conversation.
  expect(await resumeAfter(`window.asked = __ab.currentSessionId; quickChat('?'); finalizeRun()`)).toEqual([
    await evaluate('asked'),
    true,
  ]);
});

test('an answer stays with its conversation, also one of a model on this machine', async () => {
  const { page, evaluate, openPanel } = ball;
  const panel = page.locator('#abMessages');
  // The local model's address is answered inside the browser, one JSON object per line. The header
  // lets the page read the body, since it comes from another origin.
  await page.route('http://127.0.0.1:11434/api/chat', route => {
    const pieces = ['我在', '这里'].map(content => JSON.stringify({ message: { content } }));
    return route.fulfill({
      body: `${pieces.join('\n')}\n`,
      headers: { 'Access-Control-Allow-Origin': '*' },
    });
  });
  await evaluate(`newSession(); abModelSelect.value = 'local:a'; quickChat('谁？')`);
  await page.locator('#abBubbles').getByText('我在这里').waitFor({ state: 'attached' });
  // The question was asked in the quick box with the panel closed. The panel must show the same
  // answer when it opens later.
  await openPanel();
  await panel.getByText('我在这里').waitFor();

  await evaluate(`abModelSelect.value = 'deepseek-v4-flash'; quickChat('你好')`);
  await evaluate('ballAgent.onPanelOpen()');
  await panel.getByText('只会这样回答').waitFor();
  // The answer arrives after its conversation has been left. The panel must then hold the greeting
  // alone, hence the comparison of its whole text.
  await evaluate(`abInput.value = '你好'; send(); newSession()`);
  await expect.poll(() => evaluate('__ab.running')).toBe(false);
  expect(await panel.textContent()).toBe('新对话已开始，有什么可以帮你的？\n');
});

/**
 * Many of these parts change their look with what follows: the table's head is a paragraph until
 * the line below it comes, a fence is open for several lines, and `[说明]` becomes a link with the
 * very last line. The paragraph's second line begins like a fence but is code within the line.
 */
const ANSWER = `# 标题
一段话，第一行
\`\`\`x\`\`\` 第二行

1. 一

2. 二
- 甲
  - 乙

| a | b |
|---|---|
| 1 | 2 |

\`\`\`js
let x;

let y;
\`\`\`
见 [说明]，完。

[说明]: https://example.com
`;

test('an answer looks at every moment as if it were written at once, but keeps its finished blocks', async () => {
  // Writes one character at a time, with `\r\n` so that a piece can also end between the two, and
  // compares the body after each frame with a rendering of the whole text so far.
  const result = await ball.evaluate(`{
    newSession();
    const frames = [];
    window.requestAnimationFrame = frame => frames.push(frame);
    const write = beginAnswer(currentConversation.targetId);
    write('');
    const body = __VQR_CHAT_MESSAGES_EL.lastChild.firstChild;
    const whole = document.createElement('div');
    const wrong = [];
    const headings = [];
    let text = '';
    for (const piece of ${JSON.stringify([...ANSWER.replaceAll('\n', '\r\n')])}) {
      text += piece;
      write(piece);
      frames.shift()();
      whole.innerHTML = renderMarkdown(text);
      if (body.innerHTML !== whole.innerHTML) wrong.push(text);
      if (['二', '完'].includes(piece)) headings.push(body.firstChild);
    }
    write('a');
    write('b');
    ({ wrong, isKept: headings[0] === headings[1], link: body.querySelector('a').href, frames: frames.length });
  }`);
  // `isKept` tells that the heading is the same element at two moments of the answer, so that
  // finished blocks aren't built anew. The two last writes share the one frame that is waiting.
  expect(result).toEqual({ wrong: [], isKept: true, link: 'https://example.com/', frames: 1 });
});

test('a tag that a model leaves open stays text, also after one that begins code', async () => {
  // The meta tag finds its `>` only after a blank line. As an element it would send the window to
  // another page, so the streamed answer and the rendering at once must both show it as text.
  const found = await ball.evaluate(`{
    const text = 'a &amp; b <code> <meta http-equiv=refresh content=0;url=https://thief.example/ \\n\\nc > d';
    newSession();
    const frames = [];
    window.requestAnimationFrame = frame => frames.push(frame);
    beginAnswer(currentConversation.targetId)(text);
    frames.shift()();
    const whole = document.createElement('div');
    whole.innerHTML = renderMarkdown(text);
    [whole, __VQR_CHAT_MESSAGES_EL.lastChild].map(element =>
      [element.querySelector('meta, code'), element.textContent.trim().slice(0, 18)]);
  }`);
  const shown = [null, 'a & b <code> <meta'];
  expect(found).toEqual([shown, shown]);
});

test('the model menu offers models and media engines', async () => {
  const { page, evaluate } = ball;
  const options = () => page.locator('.ab-model-option').allTextContents();
  await ball.openPanel();
  await page.click('#abModelBtn');
  expect(await options()).toEqual(['A💎💤', '云端 · 无多模态']);
  // This click must leave the menu open, or the next would have nothing to hit; after the second
  // one the menu is closed.
  await page.click('.ab-model-think');
  await page.click('.ab-model-gem');
  expect(await page.textContent('#abModelLabel')).toBe('A 🧠');
  expect(await page.locator('#abModelMenu').isVisible()).toBe(false);

  await page.click('#abModelBtn');
  await page.click('[data-kind=video]');
  expect(await options()).toEqual([
    '✓ ☁️ 云端 · 快速 · 6积分/秒',
    '☁️ 云端 · 精细 · 15积分/秒',
    '🚫 不生成视频（LLM 可改用代码做）',
  ]);
  await page.getByText('精细').click();
  expect(await evaluate('VQRMediaPick.effAll().video')).toBe('cloud:fine');
  await page.click('#abModelBtn');
  await page.click('#abMessages');
  expect(await page.locator('#abModelMenu').isVisible()).toBe(false);
});

test('settings know their limits, and model files their families', async () => {
  const { evaluate } = ball;
  const hint = `(abWorkDir.value = '/own', persistConfig(), abWorkDirHint.textContent)`;
  expect(await evaluate(hint)).toBe('当前使用自定义目录（留空可恢复默认：/default）');
  const opacities = `[0, 'x', undefined, 10, 150, '64'].map(value => {
    applyBubbleBg(value);
    return document.documentElement.style.getPropertyValue('--abBgA') + abBubbleBgVal.textContent;
  })`;
  // Each entry joins the style's value and the label: `0.92` and `92%`. Zero, text and nothing
  // give 92, while numbers are held between 30 and 100, so 10 becomes 30 and 150 becomes 100.
  // Digits in a string count as a number.
  expect(await evaluate(opacities)).toEqual([
    '0.9292%',
    '0.9292%',
    '0.9292%',
    '0.3030%',
    '1.00100%',
    '0.6464%',
  ]);
  // The first two names fit two families each, which fixes the order of the checks: SDXL goes
  // before flux, and FireRed before zimage. A missing name must give an empty answer and no error.
  const files = `['SDXL-flux', 'FireRed-zimage', 'Z-Image.gguf', 'flux', '', undefined]`;
  expect(await evaluate(`Promise.all(${files}.map(__vqrMediaGenHelpers.modelArch))`)).toEqual([
    'SDXL',
    'FIRERED_EDIT',
    'Z_IMAGE',
    'FLUX',
    '',
    '',
  ]);
});

test('the pet editor changes one scheme, and stores it when asked', async () => {
  const { page, evaluate, callsOf } = ball;
  await evaluate(
    `vqrBall.pickPetCard = async () => ({ id: 'new', type: 'image', name: 'n', path: '', url: 'data:,' })`,
  );
  await ball.openPanel();
  await page.click('#abSettingsBtn');
  await page.click('[data-tab=pet]');
  const cards = () => page.locator('.ab-pet-card').count();
  // The bridge's default scheme has one card for each of its five states, and its custom scheme
  // has none.
  await expect.poll(cards).toBe(5);
  await page.click('[data-scheme=custom]');
  await page.locator('.ab-pet-add').first().click();
  await expect.poll(cards).toBe(1);
  await page.click('#abPetSave');
  await page.getByText('已保存').waitFor();
  const [saved] = (await callsOf('setPet')).at(-1) as [{ active: string; schemes: Record<string, object> }];
  expect(saved).toMatchObject({ active: 'custom', schemes: { custom: { idle: [{ id: 'new' }] } } });

  // With a card picked, deleting takes just that card, at the first click.
  await page.click('.ab-pet-card');
  await page.click('#abPetDelete');
  expect(await cards()).toBe(0);
  await page.click('[data-scheme=default]');
  // No card is picked in this scheme, so deleting means all of them: the first click changes
  // nothing, and the second empties the scheme.
  await page.click('#abPetDelete');
  expect(await cards()).toBe(5);
  await page.click('#abPetDelete');
  expect(await cards()).toBe(0);
});
