// The assistant ball's page over a bridge that notes what it is asked, in a window that follows it.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { BrowserContext } from 'playwright-core';
import { expect } from 'vitest';

/**
 * This is the built page, so a change to its source shows in these tests only after a new build.
 */
const PAGE = pathToFileURL(
  join(import.meta.dirname, '..', '..', '..', 'dist', 'app', 'renderer', 'assistant-ball.html'),
);

/** `bridge` is the text of further members; they may call `note(name)`. */
interface Options {
  /**
   * Without a cloud the page gets an address under `.invalid`, a domain reserved so that it never
   * resolves, and requests fail instead of reaching a server.
   */
  cloud?: { url: string; token: string };
  bridge?: string;
  hasClock?: boolean;
}

/**
 * Composes a script that runs in the page. Its outer braces keep `note`, `pet` and `api` from
 * becoming globals, and `bridge` is inserted inside them, which is why its text can use `note`. It
 * comes last in the object, so its members replace those of the same name above.
 */
const composeBridge = ({ cloud, bridge = '' }: Options) => `{
  const calls = [];
  const note = (name, answer) => async (...args) => {
    calls.push([name, ...args]);
    return answer;
  };
  const states = name => Object.fromEntries(['idle', 'hover', 'typing', 'working', 'done'].map(state =>
    [state, name ? [{ id: state, type: 'image', name: state, path: '', url: 'data:,' + state }] : []]));
  const pet = { mode: 'card', active: 'default', schemes: { default: states('own'), custom: states() } };
  const api = ${JSON.stringify({ apiBase: cloud?.url ?? 'http://none.invalid', token: cloud?.token ?? '' })};
  Object.assign(window, {
    calls,
    vqrBall: {
      setIgnoreMouse: note('ignore'),
      setBounds: note('size'),
      dragStart: note('dragStart'),
      dragMove: note('dragMove'),
      showContextMenu: note('menu'),
      getPetConfig: async () => structuredClone(pet),
      setPetConfig: note('setPet'),
      getConfig: async () => ({ ttsVoice: 'v' }),
      setConfig: note('setConfig'),
      getModels: async () => [
        { id: 'other-cloud', name: 'Other', capabilities: {}, displayGroup: 'chat' },
        { id: 'local:a', name: 'A', capabilities: { vision: true, reasoning: true }, displayGroup: 'chat' },
        { id: 'deepseek-v4-flash', name: 'D', capabilities: {}, displayGroup: 'chat' },
      ],
      getApiInfo: async () => ({ ...api, user: { id: 1 } }),
      getApiBase: async () => api.apiBase,
      getToken: async () => api.token,
      getDefaultWorkDir: async () => '/default',
      ${bridge}
    },
    vqrDesktop: { cancelExecuteTool: note('cancelTools') },
  });
}`;

export async function openBall(browser: BrowserContext, options: Options = {}) {
  const page = await browser.newPage();
  const evaluate = <Result = unknown>(script: string) => page.evaluate(script) as Promise<Result>;
  await page.setViewportSize({ width: 80, height: 80 });
  // The clock must be in place before the page loads, so that timers which the page sets while
  // loading already run on it.
  if (options.hasClock) await page.clock.install({ time: 0 });
  await page.addInitScript(composeBridge(options));
  await page.goto(`${PAGE}?ball=1`);
  // The models and the pet arrive through asynchronous calls. A test that began earlier would find
  // an empty menu and no picture.
  await expect.poll(() => evaluate('__ab.availableModels.length > 0 && !abAvatarImg.hidden')).toBe(true);
  // From here on time stands still until a test calls runFor. The clock can't be set back, so the
  // chosen time lies far beyond what loading takes.
  if (options.hasClock) await page.clock.pauseAt(3_600_000);

  const callsOf = (name: string) =>
    evaluate<unknown[][]>(
      `calls.filter(([name]) => name === ${JSON.stringify(name)}).map(([, ...args]) => args)`,
    );
  /** Gives the window the size that its page has asked for last. */
  async function followSize(): Promise<string> {
    // A real window would resize when asked, but here the request is merely noted. If there was
    // none yet, the size of the start is kept.
    const [width = 80, height = 80] = ((await callsOf('size')).at(-1) ?? []) as number[];
    await page.setViewportSize({ width, height });
    return `${width}x${height}`;
  }
  return {
    page,
    evaluate,
    callsOf,
    followSize,
    async openPanel(): Promise<void> {
      // The window has to follow before the test clicks, because the panel doesn't fit into 80 by
      // 80.
      await evaluate('ballUI.openPanel()');
      await followSize();
    },
    /** Points are measured from the window's bottom right corner, which never moves. */
    async pointAt(fromRight: number, fromBottom: number): Promise<void> {
      // For example, 40 and 40 mean (40, 40) in a window of 80x80 and (292, 96) in one of 332x136:
      // the same place on the screen.
      const { width, height } = page.viewportSize()!;
      await page.mouse.move(width - fromRight, height - fromBottom);
    },
  };
}
