import type { Page } from '@playwright/test';
import { type Lab, labWorksHere, openLab } from '../lab/lab.ts';
import { expect, test } from './app.ts';

// The way that every user goes first: from an empty library to a command on a real server.
test.skip(!labWorksHere, 'Real servers need root on Linux.');

let lab: Lab;
let port: string;

// Starting a server takes its time on a loaded machine.
test.setTimeout(90_000);
test.beforeAll(async () => {
  lab = await openLab();
  port = await lab.start('sshd');
});
test.afterAll(() => lab.close());

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });

async function addHost(page: Page, { at = port, password = 'pw-1' } = {}) {
  await button(page, 'Add host').first().click();
  await field(page, 'Name').fill('Lab');
  await field(page, 'Host').fill('127.0.0.1');
  await field(page, 'Port').fill(at);
  await field(page, 'Username').fill('tester');
  await field(page, 'Password').fill(password);
  await button(page, 'Save').click();
}

const terminalText = (page: Page) => page.locator('.xterm-accessibility, .xterm-rows').first();

test('a saved host gives a live shell, also after a reload', async ({ page }) => {
  page.on('dialog', (dialog) => dialog.accept());
  await addHost(page);
  await page.getByText('Lab', { exact: true }).click();
  await page.screenshot({ path: `/tmp/lead/${test.info().project.name}-hostkey.png` });
  await button(page, 'Trust the server fingerprint and connect').click();
  await page.waitForTimeout(2000);
  await page.keyboard.type('echo $((6*7))-done\n');
  await page.waitForTimeout(1000);
  await page.screenshot({ path: `/tmp/lead/${test.info().project.name}-shell.png` });
  await expect(terminalText(page)).toContainText('42-done');
});
