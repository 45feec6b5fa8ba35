// The assistant ball in the whole program: its own window, the main window's login, and the tools of the machine.
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { type Cloud, startCloud } from '../../standin/cloud/server';
import { type Program, startProgram } from './program';

let cloud: Cloud;
let program: Program;
let main: Page;
let ball: Page;

beforeAll(async () => {
  cloud = await startCloud();
  program = await startProgram({ config: JSON.stringify({ cloudUrl: cloud.url }) });
  main = await program.page('/chat?desktop=1');
  await main.getByText('悬浮助手').click();
  ball = await program.page('assistant-ball.html');
  await ball.getByText('云端 · 无多模态').first().waitFor({ state: 'attached' });
});
afterAll(async () => {
  await program?.remove();
  await cloud?.close();
});

const petShows = (film: string) =>
  vi.waitFor(async () =>
    expect(decodeURI((await ball.getAttribute('#abAvatarVideo', 'src'))!)).toContain(film),
  );

async function ask(question: string): Promise<void> {
  await ball.fill('#abQuickInput', question);
  await ball.press('#abQuickInput', 'Enter');
}

it('answers above the ball, after a tool whose question the main window asks', async () => {
  const file = join(program.home, '问候.txt');
  await ball.hover('#assistantBall');
  await petShows('打招呼');
  await ask(`写入 ${file} 你好`);
  await main.locator('.approval').getByText(file).first().waitFor();
  expect(existsSync(file)).toBe(false);
  await petShows('走路左');
  await main.getByText('允许这一次').click();
  await ball.locator('#abBubbles').getByText('好了').waitFor();
  await petShows('走路右');
  expect(readFileSync(file, 'utf8')).toBe('你好');
});

it('stops an answer with all that it started', async () => {
  await ask('运行 sleep 4322');
  const sleeping = () => program.survivors().filter(({ command }) => command.startsWith('sleep 4322'));
  await vi.waitFor(() => expect(sleeping()).not.toEqual([]));
  await ball.click('#abQuickSend');
  await vi.waitFor(() => expect(sleeping()).toEqual([]));
  expect(await ball.textContent('#abQuickSend')).toBe('➤');
  await vi.waitFor(() =>
    expect(cloud.received).toContainEqual(expect.objectContaining({ path: '/api/desktop/cancel-task' })),
  );
});

it('goes on with the last conversation when it comes back', async () => {
  await ball.reload();
  await ball.locator('#abMessages').getByText('✕ pwsh · sleep 4322').waitFor({ state: 'attached' });
  await ball.click('#assistantBall');
  await ball.fill('#abInput', '运行 echo 又见面了');
  await ball.press('#abInput', 'Enter');
  await ball.locator('#abMessages code').getByText('又见面了', { exact: true }).waitFor();
  const conversations = (await (
    await fetch(`${cloud.url}/api/desktop/ball-sessions`, {
      headers: { Authorization: `Bearer ${cloud.token}` },
    })
  ).json()) as { sessions: unknown[] };
  expect(conversations.sessions).toHaveLength(1);
});

it('runs no script that a page or a model writes into it', async () => {
  const script = join(program.home, 'intrusion.js');
  writeFileSync(script, 'parent.intruded = true');
  // The listeners hear the failures after the attributes would have run, and the frame after its script.
  await ball.evaluate(async file => {
    const messages = document.querySelector('#abMessages')!;
    const append = (html: string, selector: string, end: string) => {
      messages.insertAdjacentHTML('beforeend', html);
      return new Promise(resolve => messages.querySelector(selector)!.addEventListener(end, resolve));
    };
    const inline = document.createElement('script');
    inline.textContent = 'window.intruded = true';
    messages.append(inline);
    await append('<img src="data:," onerror="window.intruded = true">', 'img', 'error');
    await append(`<iframe srcdoc="<script src='${file}'></script>"></iframe>`, 'iframe', 'load');
  }, pathToFileURL(script).href);
  await ball.evaluate(
    `addAssistantMessage('<img src=none: onerror="window.intruded = true"> [x](javascript:intruded=true)')`,
  );
  expect(await ball.evaluate('window.intruded')).toBeUndefined();
  expect(await ball.locator('#abMessages a').count()).toBe(0);
});
