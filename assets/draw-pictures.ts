// Draws the README's pictures of the app as it is built: `npm run pictures`, as root on Linux.

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type BrowserContext, chromium, type Page } from '@playwright/test';
import { openLinkedHost } from '#bench/linked-host.ts';
import { setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { replaceHosts, type SyncedHost } from '#core/hosts/synced-hosts.ts';
import { startApp } from '#e2e/app.ts';
import { findChromium } from '#e2e/find-chromium.ts';
import { openLab } from '#lab/lab.ts';

/**
 * The id equals the name, so the group names in `hosts` can serve as `groupId` without a lookup.
 */
const groups = ['Production', 'Staging', 'Home'].map((name) => ({ id: name, name }));

/** Name, logo, address, group. The last one is reached. */
const hosts = [
  ['web-1', 'debian', 'web-1.example.com', 'Production'],
  ['web-2', 'debian', 'web-2.example.com', 'Production'],
  ['orders database', 'rocky', 'db.example.com', 'Production'],
  ['gateway', 'openwrt', 'gateway.example.com', 'Production'],
  ['web', 'ubuntu', 'web.staging.example.com', 'Staging'],
  ['builds', 'alpine', 'builds.staging.example.com', 'Staging'],
  ['media', 'raspberrypi', '192.168.1.20', 'Home'],
  ['virtual machines', 'pve', '192.168.1.10', 'Home'],
  ['mail', 'debian', '192.168.1.30', 'Home'],
] as const;

/**
 * The order matters: `fillLibrary` reads `dataFolder` and needs the port of the running lab
 * server, and the app starts only when the library is written and its host is closed again.
 */
const lab = await openLab();
const dataFolder = await mkdtemp(join(tmpdir(), 'velmora-pictures-'));
await fillLibrary(Number(await lab.start('systemd')));
const app = await startApp(dataFolder);
const browser = await chromium.launch({ executablePath: findChromium() });
try {
  const context = await browser.newContext({ colorScheme: 'light' });
  const page = await context.newPage();
  await page.setViewportSize({ width: 390, height: 844 });
  await page.goto(app.address);
  // Once the first host is on the screen, the list has been loaded and can be drawn.
  await page.getByText('web-1', { exact: true }).waitFor();
  await draw(context, page, 'phone');

  await page.setViewportSize({ width: 1280, height: 800 });
  // Only the last entry of `hosts`, `mail`, gets the address of the lab server, so it is the one
  // that can be connected to.
  await page.getByText('mail', { exact: true }).first().click();
  await page
    .getByRole('button', { name: /^(Open SSH session|Open mail session)/ })
    .first()
    .click();
  // The library is new and holds no key for this server, so the app asks first.
  await page.getByRole('button', { name: 'Trust the server fingerprint and connect' }).click();
  // A `$` in the terminal's rows means that the shell shows its prompt. Keys typed before would
  // mix with the login.
  await page.locator('.xterm-rows', { hasText: '$' }).waitFor();
  await page.keyboard.type('clear; systemctl --failed; uptime\n');
  await page.getByRole('button', { name: 'Terminal tools', exact: true }).click();
  await page.getByRole('tab', { name: 'System services' }).click();
  // The list of services comes from the server and takes a while. The picture must not be taken
  // before the failed unit is in it.
  await page.getByRole('button', { name: /^broken.service/ }).waitFor();
  await page.waitForTimeout(1000);
  await draw(context, page, 'wide');
} finally {
  // The app is stopped before its data folder is removed from under it.
  await browser.close();
  await app.stop();
  await lab.close();
  await rm(dataFolder, { recursive: true });
}

async function fillLibrary(port: number): Promise<void> {
  const host = await openLinkedHost(dataFolder);
  // Groups and hosts are written in one transaction, so no host is stored without its group.
  await (await openVelmoraDatabase()).transaction(async (handle) => {
    await setJSONValue(handle, 'host_groups', groups);
    await replaceHosts(
      handle,
      hosts.map(
        ([name, logo, address, groupId], index): SyncedHost => ({
          id: name,
          name,
          logo,
          groupId,
          ...(index === hosts.length - 1 ? { address: '127.0.0.1', port } : { address, port: 22 }),
          protocol: 'ssh',
          username: 'tester',
          authMode: 'manual',
          password: 'pw-1',
          orderIndex: index,
          createdAt: Date.now(),
          updatedAt: Date.now(),
        }),
      ),
    );
  });
  await host.close();
}

/**
 * The picture is taken through the DevTools protocol, which can write WebP. With `scale: 2` the
 * phone's 390 × 844 become 780 × 1688 pixels. The data arrive as base64, which `writeFile`
 * decodes.
 */
async function draw(context: BrowserContext, page: Page, name: string): Promise<void> {
  const devTools = await context.newCDPSession(page);
  const clip = { x: 0, y: 0, ...(page.viewportSize() ?? { width: 0, height: 0 }), scale: 2 };
  const { data } = await devTools.send('Page.captureScreenshot', { format: 'webp', quality: 80, clip });
  await writeFile(new URL(`./${name}.webp`, import.meta.url), data, 'base64');
}
