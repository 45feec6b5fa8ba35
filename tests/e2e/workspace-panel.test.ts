// The workspace panel in the whole program: what the agent does shows up in its slots, and the agent reaches its browser.
import { writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type Cloud, startCloud } from '../../standin/cloud/server';
import { type Program, startProgram } from './program';
import { runStepOn } from './run-step';

let cloud: Cloud;
let program: Program;
let page: Page;
let site: Server;
let address: string;

beforeAll(async () => {
  // As many sites do, it lets nobody frame it.
  site = createServer((_request, response) => {
    response.writeHead(200, { 'content-type': 'text/html', 'x-frame-options': 'DENY' });
    response.end(
      '<!doctype html><title>Elsewhere</title><h1>Hello</h1><script>bridge = typeof vqrDesktop</script>',
    );
  }).listen(0);
  await new Promise(resolve => site.once('listening', resolve));
  address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  cloud = await startCloud();
  program = await startProgram({ config: JSON.stringify({ cloudUrl: cloud.url }) });
  page = await program.page('/chat?desktop=1');
  await page.locator('.composer').waitFor();
});
afterAll(async () => {
  await program?.remove();
  await cloud?.close();
  site?.close();
});

const run = (type: string, params: object) =>
  page.evaluate(
    `vqrDesktop.executeTool({ permission_level: 'full', instructions: { steps: [{ id: 's', type: '${type}', params: ${JSON.stringify(params)} }] } })
      .then(({ results }) => results[0])`,
  ) as Promise<Record<string, unknown>>;

it('opens links in its browser, which the agent works on and which has no bridge', async () => {
  await page.evaluate(`{ const link = document.createElement('a'); link.href = '${address}'; link.click() }`);
  await page.frameLocator('webview iframe').getByText('Hello').waitFor();
  expect(await run('workspace_browser', { action: 'exec', code: '[document.title, bridge]' })).toMatchObject({
    result: ['Elsewhere', 'undefined'],
  });
  expect(await run('workspace_browser', { action: 'screenshot' })).toMatchObject({ mime: 'image/png' });
  expect(await run('workspace_browser', { action: 'navigate', url: `${address}next` })).toMatchObject({
    success: true,
    actualUrl: `${address}next`,
  });
});

it('keeps links of an embedded page in it, also where the page asks before it is left', async () => {
  const view = page.frameLocator('webview iframe');
  // The program answers.
  page.on('dialog', () => {});
  const place = async () =>
    (await run('workspace_browser', { action: 'exec', code: 'location.pathname' }))['result'];
  await run('workspace_browser', { action: 'navigate', url: `${address}asks` });
  await run('workspace_browser', {
    action: 'exec',
    code: `addEventListener('beforeunload', event => event.preventDefault());
      document.body.innerHTML = '<a href="/linked" target="_blank">Go on</a>'`,
  });
  await view.getByText('Go on').click();
  await expect.poll(place).toBe('/linked');
  expect(page.context().pages()).toHaveLength(1);
});

it('shows files, changes and output of the agent, and the desktop', async () => {
  const file_path = join(program.home, 'notes.txt');
  await page.locator('select[title=权限]').selectOption('danger-full-access');
  await runStepOn(page, 'write', { file_path, content: 'one\ntwo' });
  await page.getByRole('tab', { name: '文件' }).click();
  await page.locator('.file-item').getByText('notes.txt').waitFor();
  await runStepOn(page, 'edit', { file_path, old_string: 'two', new_string: 'three' });
  await page.locator('#slotDiffPanel').getByText('+ L2 three').waitFor();
  expect(await page.inputValue('#slotEditor')).toBe('one\nthree');

  await page.click('.access-bar > button');
  await page.fill('.folder-panel input', program.home);
  await page.press('.folder-panel input', 'Enter');
  await runStepOn(page, 'edit', { file_path: 'notes.txt', old_string: 'three', new_string: 'four' });
  await page.locator('#slotDiffPanel').getByText('+ L2 four').waitFor();
  await runStepOn(page, 'write', { file_path: 'other.txt', content: 'five' });
  await page.locator('#editorFileName', { hasText: 'other.txt' }).waitFor();
  expect(await page.textContent('#slotDiffPanel')).toBe('');

  writeFileSync(join(program.home, 'windows.txt'), 'one\r\ntwo\r\nthree');
  await runStepOn(page, 'read', { file_path: 'windows.txt' });
  await page.locator('.run[data-state=done]', { hasText: 'windows.txt' }).waitFor();
  await runStepOn(page, 'edit', { file_path: 'windows.txt', old_string: 'two\nthree', new_string: 'two\n3' });
  await page.locator('#slotDiffPanel').getByText('+ L3 3').waitFor();

  await page.getByRole('tab', { name: '终端' }).click();
  await runStepOn(page, 'pwsh', { command: 'echo 你好' });
  await page.locator('#termOutput').getByText('你好').waitFor();
  await page.getByRole('tab', { name: '桌面' }).click();
  await page.locator('#screenshotStatus').getByText(':').waitFor();
});
