// The installed browser for the pages of a whole test file: starting it takes longer than most tests.
import { type BrowserContext, chromium, type Page } from 'playwright-core';
import { afterAll } from 'vitest';
import { findBrowser } from '../../standin/find-browser';

/** On a busy machine. */
const PATIENCE = 120_000;

export async function startBrowser(): Promise<BrowserContext> {
  const browser = await chromium.launch({ ...findBrowser(), timeout: PATIENCE });
  afterAll(() => browser.close());
  const context = await browser.newContext();
  context.setDefaultTimeout(PATIENCE);
  return context;
}

/** Gives the page a clock that stands still until the test lets time pass, however long the machine takes for a step. */
export async function stopClock(page: Page): Promise<void> {
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(1000);
}
