import { expect, type Page } from '@playwright/test';
import { button } from './controls.ts';

/** From the Hosts tab to an open chat, the way a new user goes: with a provider of his own. */
export async function setUpAssistant(page: Page, serviceUrl: string): Promise<void> {
  await button(page, 'AI Console').click();
  await button(page, 'Add API profile').click();
  await page.getByRole('textbox', { name: 'API URL' }).fill(`${serviceUrl}/v1`);
  await page.getByRole('textbox', { name: 'API Key' }).fill('planted-key');
  await page.getByRole('radio', { name: 'OpenAI' }).click();
  await page.getByRole('button', { name: /^Model/ }).click();
  await page.getByRole('button', { name: 'Fetch models from API' }).click();
  await button(page, 'model-1').click();
  await button(page, 'Done').click();
  await button(page, 'Save').click();
  await button(page, 'Open settings').click();
  await page.getByRole('switch', { name: 'Enable AI assistant' }).click();
  await button(page, 'Understand and enable').click();
  await expect(page.getByRole('switch', { name: 'Enable AI assistant' })).toBeChecked();
  await button(page, 'Back').click();
  await expect(page.getByText('How can I help?')).toBeVisible();
}
