// The way of a tool step from the chat page through the bridge to the machine, and back to the cloud.
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { type Cloud, startCloud } from '../../standin/cloud/server';
import { type Program, startProgram } from './program';
import { runStepOn } from './run-step';

let cloud: Cloud;
let program: Program;
let page: Page;

beforeAll(async () => {
  cloud = await startCloud();
  program = await startProgram({ config: JSON.stringify({ cloudUrl: cloud.url }) });
  page = await program.page('/chat?desktop=1');
  await page.locator('.composer').waitFor();
});
afterAll(async () => {
  await program?.remove();
  await cloud?.close();
});

const runStep = (tool: string, params: Record<string, string>) => runStepOn(page, tool, params);

const lastRun = (state: string) => page.locator(`.run[data-state=${state}]`).last();
const reports = () => cloud.received.filter(({ path }) => path === '/api/desktop/execute-result');

it('runs a picked step and shows the reply that the cloud received', async () => {
  await runStep('pwsh', { command: 'echo 你好' });
  await lastRun('done').getByText('云端收到的回传').click();
  const shown = await lastRun('done').locator('details[open] pre').textContent();
  expect(JSON.parse(shown ?? '')).toEqual(reports().at(-1)?.body);
  expect(reports().at(-1)).toMatchObject({
    headers: { 'x-desktop-client': 'vqr-desktop/8.2.5' },
    body: { success: true, tool_results: [{ tool_name: 'pwsh', raw: { stdout: '你好\n' } }] },
  });
});

it('asks before a file outside the workspace is written, and goes on with the answer', async () => {
  const workspace = join(program.home, 'workspace');
  const outside = join(program.home, '问候.txt');
  mkdirSync(workspace);
  await page.click('.access-bar > button');
  await page.fill('.folder-panel input', workspace);
  await page.press('.folder-panel input', 'Enter');

  await runStep('write', { file_path: outside, content: '你好' });
  await lastRun('waiting').getByText(outside).first().waitFor();
  expect(existsSync(outside)).toBe(false);
  await page.getByText('允许这一次').click();
  await lastRun('done').getByText('已允许').waitFor();
  expect(readFileSync(outside, 'utf8')).toBe('你好');
  await page.reload();
  await lastRun('done').getByText('已允许').waitFor();
});

it('shows the pictures that a tool takes', async () => {
  await runStep('workspace_screenshot', {});
  const picture = lastRun('done').locator('img');
  expect(
    await picture.evaluate((image: HTMLImageElement) => image.decode().then(() => image.naturalWidth)),
  ).toBe(1920);
});

it('keeps a step that lacks something in the composer, and texts for the model out of sight', async () => {
  await runStep('edit', { file_path: 'none.txt', old_string: '旧' });
  await page.getByText('还缺少：new_string').waitFor();
  const field = (name: string) => page.locator('.fields label', { hasText: name }).locator('textarea');
  expect(await field('old_string').inputValue()).toBe('旧');
  await field('new_string').fill('新');
  await page.click('.send');
  const { tool_results } = (await vi.waitFor(() => {
    const { body } = reports().at(-1)!;
    expect(body).toMatchObject({ tool_results: [{ tool_name: 'edit' }] });
    return body;
  })) as { tool_results: { raw: { hint: string } }[] };
  const hint = page.getByText(tool_results[0]!.raw.hint.replaceAll('**', ''));
  expect([await hint.count(), await hint.first().isVisible()]).toEqual([1, false]);
  await lastRun('failed').getByText('完整结果').click();
  expect(await hint.isVisible()).toBe(true);
});

it('keeps a run going while the group chat is open', async () => {
  await runStep('pwsh', { command: 'sleep 1; echo 回来了' });
  await page.getByText('群聊广场').click();
  await page.frameLocator('iframe').getByText('桌面研究小组').waitFor();
  await page.locator('.conversation').first().click();
  await lastRun('done').getByText('回来了', { exact: true }).waitFor();
});

it('shows what a step prints, also after it was cancelled with all that it started', async () => {
  await runStep('pwsh', { command: 'echo 开始; sleep 4321' });
  await lastRun('running').getByText('开始', { exact: true }).waitFor();
  const sleeping = () => program.survivors().filter(({ command }) => command.startsWith('sleep 4321'));
  await vi.waitFor(() => expect(sleeping()).not.toEqual([]));
  await lastRun('running').getByText('取消').click();
  await lastRun('cancelled').getByText('云端收到的回传').waitFor();
  expect(reports().at(-1)?.body).toMatchObject({
    success: false,
    tool_results: [{ raw: { code: 'CANCELLED' } }],
  });
  await vi.waitFor(() => expect(sleeping()).toEqual([]));
  expect(await lastRun('cancelled').locator('.live').textContent()).toBe('开始\n');
});

it('shows the output of a background job while it runs, and stops it', async () => {
  await page.locator('.new-task').click();
  await page.getByText('数到二十').click();
  await page.click('.send');
  const job = page.locator('.job');
  await job.locator('pre', { hasText: '2' }).waitFor();
  await job.getByText('停止').click();
  await page.locator('.job[data-status=killed]').waitFor();
  const body = expect.objectContaining({ event: 'end', status: 'killed' });
  const report = expect.objectContaining({ path: '/api/desktop/job-report', body });
  await vi.waitFor(() => expect(cloud.received).toContainEqual(report));
});

it('hands the page an answer that it reads itself', async () => {
  const answer = await page.evaluate(`(async () => {
    const response = await vqrDesktop.toolChat('${cloud.url}', '${cloud.token}', 'ocr', '你好');
    const reader = response.body.getReader();
    const { value } = await reader.read();
    return [response.status, new TextDecoder().decode(value)];
  })()`);
  const received = { tool: 'ocr', message: '你好', model: 'deepseek-v4-pro' };
  expect(answer).toEqual([200, JSON.stringify({ ok: true, received })]);
});

it('calls a hook once for a run, however often the page registers it', async () => {
  const calls = await page.evaluate(`(async () => {
    const seen = [];
    const hook = ({ execute_id }) => { seen.push(execute_id); };
    vqrDesktop.registerExecuteToolHook(hook);
    vqrDesktop.registerExecuteToolHook(hook);
    await vqrDesktop.executeTool({ execute_id: 'hooked', instructions: { steps: [] } });
    return seen;
  })()`);
  expect(calls).toEqual(['hooked']);
});

it('moves a task with its conversation into a window of its own and back', async () => {
  await page.getByTitle('放到单独的窗口').last().dispatchEvent('click');
  const floating = await program.page('floating=1');
  await floating.locator('.run .request', { hasText: 'node -e' }).waitFor();
  await floating.locator('.fields textarea').fill('echo 浮动');
  await floating.click('.send');
  await floating.getByText('云端收到的回传').waitFor();
  expect(reports().at(-1)?.body).toMatchObject({ tool_results: [{ raw: { stdout: '浮动\n' } }] });
  const closed = floating.waitForEvent('close');
  await floating.getByTitle('放回主窗口').click();
  await closed;
  await page.locator('.run pre', { hasText: '浮动' }).first().waitFor();

  await page.reload();
  await page.locator('.run pre', { hasText: '浮动' }).first().waitFor();
  expect(await page.locator('.conversation').count()).toBe(2);
});

const sleepers = (seconds: number) =>
  program.survivors().filter(({ command }) => command.startsWith(`sleep ${seconds}`));
const close = async (window: Page) => {
  await window.getByTitle('关闭对话').last().dispatchEvent('click');
  await window.locator('dialog[open] :is(.primary, #btnConfirmOk)').click();
};

it('goes on showing a command after its page was loaded anew, and can still cancel it', async () => {
  // In the conversation that the user looks at, which need not be the last.
  await page.locator('.conversation').first().click();
  await runStep('pwsh', { command: 'echo 先前; sleep 4322' });
  await lastRun('running').getByText('先前', { exact: true }).waitFor();
  await page.reload();
  await lastRun('running').locator('.live', { hasText: '先前' }).waitFor();
  await lastRun('running').getByText('取消').click();
  await lastRun('cancelled').locator('.live', { hasText: '先前' }).waitFor();
  await vi.waitFor(() => expect(sleepers(4322)).toEqual([]));
});

it('takes a question back when its run was stopped elsewhere', async () => {
  await page.locator('.conversation').last().click();
  await runStep('write', { file_path: join(program.home, '不写.txt'), content: '无' });
  await lastRun('waiting').waitFor();
  await page.locator('.conversation').first().click();
  await page.locator('.conv-item.waiting').waitFor();
  await page.evaluate("vqrDesktop.cancelExecuteTool('*')");
  await page.locator('.conv-item.waiting').waitFor({ state: 'detached' });
  await page.locator('.conversation').last().click();
  await lastRun('cancelled').getByText('没有回答，已不再需要').waitFor();
});

it('ends the commands of a conversation that is closed, also in a window of its own', async () => {
  const conversations = page.locator('.conversation');
  const count = await conversations.count();
  await page.locator('.new-task').click();
  await runStep('pwsh', { command: 'sleep 4323' });
  await vi.waitFor(() => expect(sleepers(4323)).not.toEqual([]));
  await close(page);
  await vi.waitFor(() => expect(sleepers(4323)).toEqual([]));

  await page.locator('.new-task').click();
  await page.getByTitle('放到单独的窗口').last().dispatchEvent('click');
  const floating = await program.page('floating=1');
  await floating.locator('.fields textarea').fill('sleep 4324');
  await floating.click('.send');
  await vi.waitFor(() => expect(sleepers(4324)).not.toEqual([]));
  await close(floating);
  await vi.waitFor(() => expect(sleepers(4324)).toEqual([]));
  await vi.waitFor(async () => expect(await conversations.count()).toBe(count));
  await page.reload();
  await page.locator('.composer').waitFor();
  expect(await conversations.count()).toBe(count);
});

it('marks every run of a long conversation inside the window, and leaves its reader alone when one ends', async () => {
  await page.locator('.new-task').click();
  await runStep('pwsh', { command: 'echo 开头' });
  await lastRun('done').getByText('云端收到的回传').waitFor();
  await page.evaluate(`(async () => {
    const { data } = await vqrDesktop.sessionList();
    const { id } = data.find(({ meta }) => meta.name === document.querySelector('.conversation-name').textContent);
    const run = { type: 'pwsh', params: {}, startedAt: 0, programStart: '', output: '', ms: 0, result: { success: true } };
    await vqrDesktop.sessionAppend(id, Array.from({ length: 199 }, (_, index) => ({ ...run, id: 'old_' + index })));
  })()`);
  await page.reload();
  const marks = page.locator('.agent-timeline button');
  await expect.poll(() => marks.count()).toBe(200);
  const places = [await marks.first().boundingBox(), await marks.last().boundingBox()];
  const titleBar = await page.locator('.app-header').boundingBox();
  expect(places[0]!.y).toBeGreaterThan(titleBar!.height);
  expect(places[1]!.y).toBeLessThan(await page.evaluate('innerHeight'));

  const top = (to?: number) =>
    page.evaluate(scrollTo => {
      const messages = document.querySelector('.messages')!;
      if (scrollTo !== undefined) messages.scrollTop = scrollTo;
      return messages.scrollTop;
    }, to);
  await runStep('pwsh', { command: 'sleep 2; echo 读完' });
  await lastRun('running').waitFor();
  expect(await top()).toBeGreaterThan(0);
  await top(0);
  await page.locator('.run', { hasText: 'sleep 2' }).getByText('云端收到的回传').waitFor();
  expect(await top()).toBe(0);
  await close(page);
});

it('has all conversations again after a restart, and says what was cut off', async () => {
  const count = await page.locator('.conversation').count();
  await runStep('pwsh', { command: 'echo 记住; sleep 4325' });
  await lastRun('running').getByText('记住', { exact: true }).waitFor();
  await page.evaluate('vqrDesktop.closeWindow()');
  await program.ended;
  void program.openAgain();
  page = await program.page('/chat?desktop=1');
  // The end of the program cancels the command, and the page may or may not still hear of it.
  const cutOff = page.locator('.run', { hasText: 'sleep 4325' });
  await cutOff
    .getByText(/^程序关闭时还没有运行完。$|^已取消/)
    .first()
    .waitFor();
  expect(await cutOff.getAttribute('data-state')).toMatch(/^(?:failed|cancelled)$/);
  expect(await page.locator('.conversation').count()).toBe(count);
});
