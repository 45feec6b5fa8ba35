// The one browser behind all windows: starts with the first page and ends with the application.
import { accessSync, constants, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Rectangle } from 'electron';
import type { BrowserContext, CDPSession, Page } from 'playwright-core';
import { findBrowser } from '../find-browser';
import { app, chromiumSwitches } from './app';
import { lastDuties } from './ending';
import { setScreenSize } from './screen';

/** A busy machine takes long. */
const START_MS = 120_000;

/** Windows open on a person's screen, unless there is none. */
export const hasScreen = process.platform !== 'linux' || Boolean(process.env['DISPLAY']);

let running: Promise<BrowserContext> | undefined;

/** The last window's page is kept aside when its window closes: without any, the browser would end. */
let spare: Page | undefined;

/** Page storage lives in the user-data folder; where that can't be written, only for this run. */
function profileFolder(): string {
  const folder = join(app.getPath('userData'), 'browser');
  try {
    mkdirSync(folder, { recursive: true });
    accessSync(folder, constants.W_OK);
    return folder;
  } catch {
    const passing = mkdtempSync(join(tmpdir(), 'browser-'));
    lastDuties.push(() => rmSync(passing, { recursive: true, force: true }));
    return passing;
  }
}

/** An application's window offers no translations. */
function prepareProfile(folder: string): string {
  const preferences = join(folder, 'Default', 'Preferences');
  if (existsSync(preferences)) return folder;
  mkdirSync(dirname(preferences), { recursive: true });
  writeFileSync(preferences, JSON.stringify({ translate: { enabled: false } }));
  return folder;
}

async function launch(): Promise<BrowserContext> {
  const { chromium } = require('playwright-core') as typeof import('playwright-core');
  const context = await chromium.launchPersistentContext(prepareProfile(profileFolder()), {
    ...findBrowser(),
    headless: !hasScreen,
    viewport: null,
    timeout: START_MS,
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
    // An application window has no tabs and no address bar, and so have the windows that it opens.
    ignoreDefaultArgs: ['about:blank'],
    args: [
      '--app=data:text/html,',
      '--test-type',
      // Embedded pages of other sites stay in their window's process, where its request hooks see them.
      '--disable-site-isolation-trials',
      '--screen-info={1920x1080}',
      ...[...chromiumSwitches].map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`)),
    ],
  });
  spare = context.pages()[0]!;
  if (hasScreen) setScreenSize(await spare.evaluate('[screen.width, screen.height]'));
  context.once('close', () => {
    running = undefined;
    spare = undefined;
  });
  return context;
}

export async function closeBrowser(): Promise<void> {
  const context = await running?.catch(() => undefined);
  await context?.close();
}

function start(): Promise<BrowserContext> {
  if (!running) {
    running = launch();
    running.catch(error => {
      running = undefined;
      console.error('No window can open. It takes an installed Chromium or Chrome:', error.message);
    });
    lastDuties.unshift(closeBrowser);
  }
  return running;
}

/** Tells the program's own windows from those that a page tries to open. */
export const WINDOW_ADDRESS = 'about:blank#window';
const ownPages = new WeakSet<Page>();

/** Another window of the same bare kind can only be opened by a page. */
async function openBeside(opener: Page, place: Rectangle): Promise<Page> {
  const context = opener.context();
  const features = `popup,noopener,left=${place.x},top=${place.y},width=${place.width},height=${place.height}`;
  const session = await context.newCDPSession(opener);
  const opened = new Promise<Page>(resolve => {
    context.once('page', page => {
      ownPages.add(page);
      resolve(page);
    });
  });
  await session.send('Runtime.evaluate', {
    expression: `window.open('${WINDOW_ADDRESS}', '', '${features}')`,
    userGesture: true,
  });
  await session.detach();
  return opened;
}

export const isOwnPage = (page: Page) => ownPages.has(page);

let lastTurn: Promise<unknown> = Promise.resolve();

/** Pages come and go one after the other: which one is the last must be certain. */
function inTurn<Result>(action: () => Promise<Result>): Promise<Result> {
  const turn = lastTurn.then(action);
  lastTurn = turn.catch(() => {});
  return turn;
}

/** A page in a window of its own, with the session that drives it. */
export function openPage(place: () => Rectangle): Promise<{ page: Page; session: CDPSession }> {
  return inTurn(async () => {
    const context = await start();
    const page = spare ?? (await openBeside(context.pages()[0]!, place()));
    spare = undefined;
    return { page, session: await context.newCDPSession(page) };
  });
}

export function closePage(page: Page, session: CDPSession): Promise<void> {
  return inTurn(async () => {
    if (page.isClosed()) return;
    if (page.context().pages().length > 1) return page.close();
    page.removeAllListeners();
    await session.detach();
    await page.goto('about:blank');
    spare = page;
  });
}
