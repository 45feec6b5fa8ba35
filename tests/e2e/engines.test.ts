import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { delimiter, join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import { type Cloud, startCloud } from '../../standin/cloud/server';
import { layComfyUI, OLLAMA } from '../local-engines';
import { writePrograms } from '../programs';
import { hasOwnNetwork, startProgram } from './program';

const programs = writePrograms({ ollama: OLLAMA });
let cloud: Cloud;

beforeAll(async () => {
  cloud = await startCloud();
});
afterAll(() => cloud.close());

const ownPath = (home: string) =>
  [programs, join(home, 'dist', 'standin', 'bin'), process.env['PATH']].join(delimiter);

/** The program on a machine that has both engines. */
async function start(variables: NodeJS.ProcessEnv = {}, faults: string[] = []) {
  const running = await startProgram({
    config: JSON.stringify({ cloudUrl: cloud.url }),
    faults,
    env: home => {
      layComfyUI(join(home, 'VQR', 'ComfyUI'));
      return { PATH: ownPath(home), ...variables };
    },
  });
  onTestFinished(() => running.remove());
  return running;
}

describe.skipIf(!hasOwnNetwork)('the local engines', () => {
  it('start with the program, serve its page, and end with it', async () => {
    const running = await start({}, ['waits-behind-splash']);
    // What the program knows its own processes by.
    const env = { ...process.env, HOME: running.home, PATH: ownPath(running.home) };
    const left = ['8188', '11434'].map(port =>
      spawn('python3', ['-u', '-m', 'http.server', port], { env, stdio: ['ignore', 'pipe', 'ignore'] }),
    );
    const ends = left.map(server => once(server, 'exit'));
    await Promise.all(left.map(server => once(server.stdout, 'data')));
    running.goOn();
    await Promise.all(ends);
    await running.logged('[Main] ✅ 页面加载完成');
    const log = running.log();
    expect(log).toContain('[启动|Ollama] API 已上线');
    expect(log).toContain('[启动|ComfyUI] API 已就绪');

    const page = await running.page('/chat?desktop=1');
    const progress = await page.evaluate(`new Promise((resolve, reject) => {
      const seen = [];
      vqrDesktop.onComfySamplingProgress(progress => seen.push(progress) === 4 && resolve(seen));
      fetch('http://127.0.0.1:8188/prompt', { method: 'POST', body: '{}' }).catch(reject);
    })`);
    expect(progress).toEqual([1, 2, 3, 4].map(step => ({ pct: step * 25, step, total: 4 })));
    expect(await page.evaluate('vqrDesktop.getComfyUIObjectInfo()')).toMatchObject({ nodeCount: 2 });
    expect(await page.evaluate('vqrDesktop.startOllamaServe()')).toMatchObject({ alreadyRunning: true });
    expect(await page.evaluate('vqrDesktop.stopComfyUIServe()')).toEqual({ success: true });
    expect(await page.evaluate('vqrDesktop.checkComfyUIApi()')).toEqual({ running: false });

    await page.evaluate('vqrDesktop.closeWindow()');
    expect(await running.ended).toBe(0);
    await vi.waitFor(() => expect(running.survivors()).toEqual([]));
  });

  it('leave nothing behind when the program ends while they start', async () => {
    const running = await start({ BEFORE_SERVING: 'time.sleep(600)' });
    const splash = await running.page('splash.html');
    await running.logged('[启动|ComfyUI] 启动: ');
    await splash.close();
    expect(await running.ended).toBe(0);
    await vi.waitFor(() => expect(running.survivors()).toEqual([]));
  });
});
