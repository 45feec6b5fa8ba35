import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { delimiter, join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import { type Cloud, startCloud } from '../../standin/cloud/server';
import { layComfyUI, OLLAMA } from '../local-engines';
import { enterOwnNetwork } from '../own-network';
import { writePrograms } from '../programs';
import { startProgram } from './program';

const hasNetwork = enterOwnNetwork();
const programs = writePrograms({ ollama: OLLAMA });
let cloud: Cloud;

beforeAll(async () => {
  cloud = await startCloud();
});
afterAll(() => cloud.close());

/** The program on a machine that has both engines. `prepare` gets the variables that everything of its own carries. */
async function start(
  variables: NodeJS.ProcessEnv = {},
  prepare: (env: NodeJS.ProcessEnv) => void = () => {},
) {
  const running = await startProgram({
    config: JSON.stringify({ cloudUrl: cloud.url }),
    env: home => {
      layComfyUI(join(home, 'VQR', 'ComfyUI'));
      const PATH = [programs, join(home, 'dist', 'standin', 'bin'), process.env['PATH']].join(delimiter);
      prepare({ HOME: home, PATH });
      return { PATH, ...variables };
    },
  });
  onTestFinished(() => running.remove());
  return running;
}

describe.skipIf(!hasNetwork)('the local engines', () => {
  it('start with the program, serve its page, and end with it', async () => {
    const left: Promise<unknown>[] = [];
    const running = await start({}, env => {
      for (const port of ['8188', '11434']) {
        const server = spawn('python3', ['-m', 'http.server', port], { env, stdio: 'ignore' });
        left.push(once(server, 'exit'));
      }
    });
    await Promise.all(left);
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
