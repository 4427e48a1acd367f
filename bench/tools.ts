/*
 * Measures whether long lists in the terminal's tools scroll as smoothly as the same page stands
 * still. It opens a shell on a busy server in a phone-sized window, slows the processor, then
 * visits two tabs and counts frames in each. The resting rate is the yardstick, so the display's
 * own frame rate drops out of the ratio.
 */
import { chromium, type Page } from '@playwright/test';
import { startApp } from '#e2e/app.ts';
import { findChromium } from '#e2e/find-chromium.ts';
import { addHost, openHost, shownRows, trustServer } from '#e2e/open-shell.ts';
import { startBusyServer } from './busy-server.ts';
import { median, type Row } from './row.ts';

const rounds = 5;

/** The long lists of the terminal's tools on a phone: a processor four times slower than this one. */
export async function rows(): Promise<Row[]> {
  const server = await startBusyServer();
  const app = await startApp();
  const browser = await chromium.launch({ executablePath: findChromium() });
  try {
    const context = await browser.newContext({ viewport: { width: 390, height: 844 } });
    const page = await context.newPage();
    await page.goto(app.address);
    await addHost(page, server.port);
    await openHost(page);
    await trustServer(page);
    await shownRows(page).getByText('ready').waitFor();
    await page.getByRole('button', { name: 'Terminal tools' }).click();
    const devTools = await context.newCDPSession(page);
    // Set after the login, so that only the tools run slowed.
    await devTools.send('Emulation.setCPUThrottlingRate', { rate: 4 });

    const measure = async (what: string, tab: string, firstRow: RegExp): Promise<Row> => {
      await page.getByRole('tab', { name: tab }).click();
      await page.getByRole('button', { name: firstRow }).first().waitFor();
      // With a step of 0 the same loop runs without moving anything.
      const idle = await framesPerSecond(page, 0);
      const scrolling = [];
      for (let round = 0; round < rounds; round++) scrolling.push(await framesPerSecond(page, 40));
      // At rest 60 and scrolling 59 frames a second give 0.983, just above the bar.
      return { what, ours: median(scrolling), yardstick: idle, unit: '/s', bar: 0.98, better: 'higher' };
    };
    return [
      await measure('Frames while 20,000 processes scroll', 'Process manager', /PID/),
      await measure('Frames while 500 containers scroll', 'Docker manager', /^worker/),
    ];
  } finally {
    await browser.close();
    await app.stop();
    server.close();
  }
}

/** Moves what scrolls in front by so many pixels with every frame. */
const framesPerSecond = (page: Page, step: number): Promise<number> =>
  page.evaluate(async (pixels) => {
    const lists = [...document.querySelectorAll('*')].filter(
      (element) => element.scrollHeight > 20_000 && element.clientHeight > 100,
    );
    // Of several long elements the last in the document is taken, which is an inner one when they
    // are nested.
    const list = lists.at(-1);
    if (!list) throw new Error('There is no long list.');
    // Each round starts at the top. 150 frames of 40 pixels move 6,000, well within a list of more
    // than 20,000, so it doesn't stop at the end.
    list.scrollTop = 0;
    const frames = 150;
    // Starts the clock on a frame, so that no partial one is counted.
    await new Promise(requestAnimationFrame);
    const began = performance.now();
    for (let frame = 0; frame < frames; frame++) {
      list.scrollTop += pixels;
      await new Promise(requestAnimationFrame);
    }
    // 150 frames in 2,500 ms are 60 a second.
    return (1000 * frames) / (performance.now() - began);
  }, step);
