import { expect, type Page } from '@playwright/test';
import { button, field } from './controls.ts';

/** What the terminal in front shows. */
export const shownRows = (page: Page) => page.locator('[data-active=true] .xterm-rows');

/** A server on this machine. */
export async function addHost(
  page: Page,
  port: number | string,
  password = 'pw-1',
  name = 'Lab',
  fillMore = async () => {},
): Promise<void> {
  await button(page, 'Add host or group').click();
  await button(page, 'Add host').last().click();
  await field(page, 'Name').fill(name);
  await field(page, 'Host').fill('127.0.0.1');
  await field(page, 'Port').fill(String(port));
  await field(page, 'Username').fill('tester');
  await field(page, 'Password').fill(password);
  await fillMore();
  await button(page, 'Save').click();
}

/** From an empty library to the prompt. */
export async function openShell(page: Page, port: number | string): Promise<void> {
  await addHost(page, port);
  await openHost(page);
  await trustServer(page);
  await expect(shownRows(page)).toContainText('$');
}

/** A question that comes up by itself takes no answer of somebody who can't have read it. */
export const untilAnswersCount = (page: Page) =>
  expect(page.locator('[role=dialog] [aria-disabled=true]')).toHaveCount(0);

export const trustServer = (page: Page) => button(page, 'Trust the server fingerprint and connect').click();

/** A session that lives is shown again. In a wide window the only host is shown beside the list. */
export const openHost = (page: Page) =>
  page
    .getByRole('button', { name: /^(Open Lab session|Open SSH session|Resume session)/ })
    .first()
    .click();
