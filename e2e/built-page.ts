import { basename, dirname, extname } from 'node:path';
import { test as base, type Page } from '@playwright/test';
import { build } from 'vite';

const contentTypes: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.woff2': 'font/woff2',
};

/** For a page that needs no host. It is built once for each worker and never written: its files come out of memory. */
export function testBuiltPage(html: string) {
  return base.extend<{ page: Page }, { files: Map<string, string | Uint8Array> }>({
    files: [
      // biome-ignore lint/correctness/noEmptyPattern: Playwright reads the pattern.
      async ({}, use) => {
        const built = await build({
          root: dirname(html),
          publicDir: false,
          logLevel: 'error',
          build: { write: false, rolldownOptions: { input: html } },
        });
        const files = 'output' in built ? built.output : [];
        await use(new Map(files.map((file) => [file.fileName, 'code' in file ? file.code : file.source])));
      },
      { scope: 'worker' },
    ],
    baseURL: 'http://127.0.0.1:1/',
    page: async ({ page, files, baseURL }, use) => {
      await page.route(`${baseURL}**`, (route) => {
        const path = new URL(route.request().url()).pathname.slice(1) || basename(html);
        const content = files.get(path);
        return route.fulfill({
          status: content === undefined ? 404 : 200,
          body: Buffer.from(content ?? ''),
          contentType: contentTypes[extname(path)] ?? 'text/plain',
        });
      });
      await use(page);
    },
  });
}
