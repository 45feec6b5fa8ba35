// The installed browser for the pages of a whole test file: starting it takes longer than most tests.
import { type BrowserContext, chromium } from 'playwright-core';
import { afterAll } from 'vitest';

export async function startBrowser(): Promise<BrowserContext> {
  const browser = await chromium.launch({ executablePath: '/usr/bin/chromium' });
  afterAll(() => browser.close());
  return browser.newContext();
}
