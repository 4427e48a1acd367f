/*
 * Times how soon the Hosts tab shows its first host and how soon its search answers. The data
 * folder is filled first, then read by an app behind a slow line, and only after that one has
 * stopped does a second app start on the same folder. That second app is compared with a bare page
 * built from ./skeleton, both on a throttled processor and reloaded in turns. Each figure becomes
 * a row with a yardstick, and everything that was started is stopped in the finally block.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type Browser, chromium, type Page } from '@playwright/test';
import { build } from 'vite';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { replaceHosts } from '#core/hosts/synced-hosts.ts';
import { startApp } from '#e2e/app.ts';
import { findChromium } from '#e2e/find-chromium.ts';
import { exampleHosts } from '#lab/example-library.ts';
import { openLinkedHost } from './linked-host.ts';
import { median, type Row } from './row.ts';
import { startSlowLine } from './slow-line.ts';

const rounds = 5;
const hostCount = 5000;

/** The Hosts tab with a company's library on a phone: a processor four times slower than this one. */
export async function rows(): Promise<Row[]> {
  const dataFolder = await mkdtemp(join(tmpdir(), 'velmora-bench-'));
  await fillLibrary(dataFolder);
  const farAway = await timeFromFarAway(dataFolder);
  const app = await startApp(dataFolder);
  const skeleton = await serveSkeleton();
  const browser = await chromium.launch({ executablePath: findChromium() });
  try {
    const ours = await openSlowly(browser, app.address);
    const bare = await openSlowly(browser, skeleton.address);
    const times = { ours: [] as number[], bare: [] as number[] };
    // Taking turns spreads a slow spell of the machine over both pages instead of charging it to
    // one.
    for (let round = 0; round < rounds; round++) {
      times.ours.push(await timeToFirstHost(ours));
      times.bare.push(await timeToFirstHost(bare));
    }
    // Comes after the reloads, because the typed letters stay in the search box.
    const search = await searchTimes(ours);
    return [
      {
        what: 'Hosts on a phone far away that has nothing of the page',
        ours: farAway,
        yardstick: 4,
        unit: 's',
        bar: 1,
        better: 'lower',
      },
      {
        what: 'First usable Hosts screen, against a page of the same libraries',
        ours: median(times.ours),
        yardstick: median(times.bare),
        unit: 'ms',
        bar: 1.5,
        better: 'lower',
      },
      {
        what: 'A letter typed into the search shows',
        ours: search.letter,
        yardstick: 50,
        unit: 'ms',
        bar: 1,
        better: 'lower',
      },
      {
        what: 'The filtered list shows',
        ours: search.list,
        yardstick: 200,
        unit: 'ms',
        bar: 1,
        better: 'lower',
      },
    ];
  } finally {
    // The browser goes first, so that no page still holds a connection to the servers. The folder
    // goes last, when the app that works in it has stopped.
    await browser.close();
    await app.stop();
    skeleton.stop();
    await rm(dataFolder, { recursive: true });
  }
}

/**
 * Writes straight to the database in this process instead of through a page. The host on the
 * folder is opened before the database, which is asked for without naming a folder, and closed
 * before an app starts there.
 */
async function fillLibrary(dataFolder: string): Promise<void> {
  const host = await openLinkedHost(dataFolder);
  const database = await openVelmoraDatabase();
  await database.transaction((handle) => replaceHosts(handle, exampleHosts(hostCount)));
  await host.close();
}

/**
 * Gives seconds, where the other timings are milliseconds. It has a browser of its own, so nothing
 * of the page is in a cache yet.
 */
async function timeFromFarAway(dataFolder: string): Promise<number> {
  const app = await startApp(dataFolder);
  const port = Number(new URL(app.address).port);
  // At the same port, as a tunnel has it.
  const line = await startSlowLine(port, { host: '127.0.0.2', port });
  const args = ['--host-resolver-rules=MAP * 127.0.0.2'];
  const browser = await chromium.launch({ executablePath: findChromium(), args });
  try {
    const page = await browser.newPage({ viewport: { width: 390, height: 844 } });
    const began = performance.now();
    // Returns once the navigation is committed. The wait for the first host ends the measurement,
    // not the load event.
    await page.goto(app.address, { waitUntil: 'commit' });
    await page.getByText('web-0.example').first().waitFor();
    return (performance.now() - began) / 1000;
  } finally {
    await browser.close();
    line.close();
    await app.stop();
  }
}

/** A page made of the same libraries, with as many rows and nothing behind them. */
async function serveSkeleton() {
  // With write off, the built files are only returned, and nothing lands on the disk.
  const built = await build({
    root: fileURLToPath(new URL('./skeleton', import.meta.url)),
    publicDir: false,
    logLevel: 'error',
    build: { write: false },
  });
  // Keyed by the path a browser asks for. Chunks carry their text in code, assets such as the HTML
  // and the style sheet in source.
  const files = new Map(
    ('output' in built ? built.output : []).map((file) => [
      `/${file.fileName}`,
      'code' in file ? file.code : file.source,
    ]),
  );
  const server = createServer((request, response) => {
    const path = request.url === '/' ? '/index.html' : (request.url ?? '');
    // Whatever is neither script nor HTML is called a style sheet, even an unknown path, which
    // gets 404 and an empty body.
    const type = path.endsWith('.js') ? 'text/javascript' : path.endsWith('.html') ? 'text/html' : 'text/css';
    response.writeHead(files.has(path) ? 200 : 404, { 'content-type': type }).end(files.get(path));
  });
  // Port 0 lets the system choose, so the address can be read only after listening has begun.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    stop: () => server.close(),
  };
}

/**
 * Loads the page once at full speed and slows it only then. Each page has its own context, which
 * stays open for the later reloads. At rate 4, work of 10 ms takes about 40.
 */
async function openSlowly(browser: Browser, address: string): Promise<Page> {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 } });
  const page = await context.newPage();
  await page.goto(address);
  await page.getByText('web-0.example').first().waitFor();
  const devTools = await context.newCDPSession(page);
  await devTools.send('Emulation.setCPUThrottlingRate', { rate: 4 });
  return page;
}

/** Until the rows are painted and the page is free to answer a tap. */
async function timeToFirstHost(page: Page): Promise<number> {
  // A page in the background gets few animation frames or none, and the waiting below depends on
  // them.
  await page.bringToFront();
  await page.reload({ waitUntil: 'commit' });
  // No starting time is needed: performance.now() in the page counts from the start of its own
  // navigation, here the reload.
  return page.evaluate(async () => {
    // The body can still be missing this early, as the reload returns before the document is
    // parsed.
    while (!document.body?.textContent?.includes('web-0.example')) await new Promise(requestAnimationFrame);
    // A frame callback runs before its frame is painted. The timeout after it fires once the page
    // gets round to it, so long work that blocks the page counts too.
    await new Promise(requestAnimationFrame);
    await new Promise((resolve) => setTimeout(resolve));
    return performance.now();
  });
}

async function searchTimes(page: Page): Promise<{ letter: number; list: number }> {
  await page.bringToFront();
  const search = page
    .getByRole('searchbox')
    .or(page.getByPlaceholder(/search/i))
    .first();
  const times = { letter: [] as number[], list: [] as number[] };
  // Nothing clears the box, so the searches are 4, 49, 499 and 4999. Each has to change the text
  // of the page, since the loop below waits for that.
  for (const letter of '4999') {
    await search.focus();
    // In two steps: the key must not come before there is somebody to hear it.
    const measuring = await page.evaluateHandle(() => {
      const before = document.body.textContent;
      // Listens on the window in the capture phase, ahead of handlers further down. The event's
      // time stamp is on the clock of performance.now(), so a key that waits for a busy page is
      // charged for the wait.
      const pressed = new Promise<number>((resolve) =>
        addEventListener('keydown', (event) => resolve(event.timeStamp), { once: true, capture: true }),
      );
      const painted = async () => {
        await new Promise(requestAnimationFrame);
        await new Promise((resolve) => setTimeout(resolve));
        return performance.now() - (await pressed);
      };
      // Both times count from the key. With a key at 1000, a letter painted at 1030 and a list at
      // 1120, they are 30 and 120. The text of an input is not part of textContent, so a change
      // there comes from the page around it.
      const measure = async () => {
        await pressed;
        const letterTime = await painted();
        while (document.body.textContent === before) await new Promise(requestAnimationFrame);
        return { letterTime, listTime: await painted() };
      };
      // Wrapped in an object, because a bare promise would be awaited by evaluateHandle, and the
      // key is pressed only after that returns.
      return { result: measure() };
    });
    await page.keyboard.press(letter);
    const { letterTime, listTime } = await measuring.evaluate(({ result }) => result);
    times.letter.push(letterTime);
    times.list.push(listTime);
    // Lets the page settle, so that late changes are not taken for the answer to the next letter.
    await page.waitForTimeout(500);
  }
  return { letter: median(times.letter), list: median(times.list) };
}
