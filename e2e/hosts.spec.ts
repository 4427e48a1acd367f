import { generateKeyPairSync } from 'node:crypto';
import type { Page } from '@playwright/test';
import { expect, test } from './app.ts';

const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

async function addHost(page: Page, address: string, password: string) {
  await button(page, 'Add host').first().click();
  await field(page, 'Host').fill(address);
  await field(page, 'Password').fill(password);
  await button(page, 'Save').click();
  await expect(page.getByText(`${address}:22`)).toBeVisible();
}

async function edit(page: Page, name: string) {
  await button(page, `More actions for ${name}`).click();
  await button(page, 'Edit host').click();
}

test('a host is added, found, changed without losing its password, and deleted after a question', async ({
  page,
}) => {
  await addHost(page, '127.0.0.1', 's3cret');
  await addHost(page, 'localhost', '');

  await edit(page, '127.0.0.1');
  await field(page, 'Port').fill('70000');
  await expect(page.getByText('Enter a port from 1 to 65535.')).toBeVisible();
  await expect(button(page, 'Save')).toBeDisabled();
  await field(page, 'Port').fill('2222');
  await field(page, 'Name').fill('Router');
  await button(page, 'Save').click();
  await edit(page, 'Router');
  await expect(field(page, 'Password')).toHaveValue('s3cret');
  await button(page, 'Back').click();

  await page.getByPlaceholder('Search by name').fill('rout');
  await expect(page.getByText('localhost:22')).toBeHidden();
  await button(page, 'More actions for Router').click();
  await button(page, 'Delete host').click();
  await page
    .getByRole('alertdialog', { name: 'Delete host?' })
    .getByRole('button', { name: 'Delete' })
    .click();
  await expect(page.getByText('No matching hosts')).toBeVisible();
  await button(page, 'Clear search').click();
  await expect(page.getByText('localhost:22')).toBeVisible();
});

test('a private key that cannot be read stays in its sheet to be corrected', async ({ page }) => {
  await button(page, 'Add host').first().click();
  await field(page, 'Host').fill('127.0.0.1');
  await page.getByRole('radio', { name: 'Credential' }).check();
  await button(page, 'Import private key').click();
  const sheet = page.getByRole('dialog', { name: 'Import private key' });
  const key = sheet.getByRole('textbox', { name: 'Private key' });
  await key.fill('no key');
  await sheet.getByRole('button', { name: 'Save' }).click();
  await expect(sheet.getByRole('alert')).toContainText('The SSH private key is invalid');
  await expect(key).toHaveValue('no key');

  const { privateKey } = generateKeyPairSync('rsa', { modulusLength: 2048 });
  const chooser = page.waitForEvent('filechooser');
  await sheet.getByRole('button', { name: 'Choose file' }).click();
  await (await chooser).setFiles({
    name: 'work.pem',
    mimeType: 'application/x-pem-file',
    buffer: Buffer.from(privateKey.export({ type: 'pkcs1', format: 'pem' })),
  });
  await sheet.getByRole('button', { name: 'Save' }).click();
  await expect(sheet).toBeHidden();
  await expect(page.getByRole('button', { name: /^Credential.*work/ })).toBeVisible();
  await button(page, 'Save').click();
  await expect(page.getByText('127.0.0.1:22')).toBeVisible();
});
