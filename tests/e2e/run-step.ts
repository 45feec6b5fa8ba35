// Runs a tool as a person does in the chat page of the development cloud.
import type { Page } from 'playwright-core';

export async function runStepOn(page: Page, tool: string, params: Record<string, string>): Promise<void> {
  await page.click('.tool-button');
  await page.fill('.tool-picker input', tool);
  await page.press('.tool-picker input', 'Enter');
  for (const [name, value] of Object.entries(params)) {
    await page
      .locator('.fields label', { hasText: RegExp(`^${name}$`) })
      .locator('textarea')
      .fill(value);
  }
  await page.click('.send');
}
