/*
 * Measures how fast a long log gets from a shell on the lab's server to the app's drawn terminal,
 * beside a bare xterm.js that is handed the same text. Both pages live in one browser and offer a
 * `showLog` function that returns milliseconds, which the rounds call by turns. Preferences must
 * be saved before the app starts on their folder, and the app's terminal must be open before the
 * bare one, which copies its number of rows.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { BrowserContext } from '@playwright/test';
import { startApp } from '#e2e/app.ts';
import { openShell } from '#e2e/open-shell.ts';
import { createHostCore } from '#host/create-host-core.ts';
import { connectDirectly } from '#host/direct-connection.ts';
import { openLab } from '#lab/lab.ts';
import { createPlatform } from '#platform/host-platform.ts';
import { withoutPage } from '#platform/no-page.ts';
import { installPlatform } from '#platform/platform.ts';
import { saveTerminalPreferences } from '#session/terminal-preferences/terminal-preferences-store.host.ts';
import { openBareBrowser } from './bare-browser.ts';
import { median, type Row } from './row.ts';

/**
 * Decimal megabytes, unlike those of the SFTP bench.
 */
const megabytes = 12;
const rounds = 5;
/** Characters that the bare terminal is given in each frame. */
const frameLength = 262_144;

/** A log on its way from a server's shell to the drawn terminal, against xterm.js alone with the same text. */
export async function rows(): Promise<Row[]> {
  const lab = await openLab();
  const dataFolder = await mkdtemp(join(tmpdir(), 'velmora-bench-'));
  await switchHighlightingOn(dataFolder);
  const app = await startApp(dataFolder);
  const port = await lab.start('sshd');
  const log = createLog();
  await writeFile(`${lab.folder}/home/log`, log, { mode: 0o644 });
  const browser = await openBareBrowser(async (context) => {
    const page = await context.newPage();
    await page.goto(app.address);
    await openShell(page, port);
    await page.evaluate(defineShowLog);
    // The name by which the rounds below address this page; the other one calls itself "bare".
    await page.evaluate("document.title = 'app'");
    // Both terminals get the same number of rows, so that they have equally much to draw.
    const size = await page.locator('.xterm-rows').evaluate((element) => element.childElementCount);
    await openBareTerminal(context, log, size);
  });
  try {
    const ours: number[] = [];
    const yardstick: number[] = [];
    for (let round = 1; round <= rounds; round++) {
      // Characters, here one byte each, by 1,000 and by milliseconds are MB/s: 12,000,000 in 400
      // ms give 30.
      ours.push(log.length / 1e3 / (await browser.evaluate<number>('app', `showLog(${round})`)));
      yardstick.push(log.length / 1e3 / (await browser.evaluate<number>('bare', 'showLog()')));
    }
    const what = 'Shell output to the drawn terminal, highlighted';
    return [
      { what, ours: median(ours), yardstick: median(yardstick), unit: 'MB/s', bar: 0.9, better: 'higher' },
    ];
  } finally {
    await browser.close();
    await app.stop();
    await lab.close();
    await rm(dataFolder, { recursive: true, force: true });
  }
}

async function switchHighlightingOn(dataFolder: string): Promise<void> {
  const core = await createHostCore({ dataFolder });
  // The preferences store is given no core, so the platform that leads to this one has to be
  // installed before saving.
  installPlatform(createPlatform(connectDirectly(core), withoutPage()));
  // No line of the log matches these, so the figure holds the cost of searching, not of coloring.
  const patterns = [
    '\\b(error|fail(ed|ure)?|fatal)\\b',
    '\\bwarn(ing)?\\b',
    '\\b(?:\\d{1,3}\\.){3}\\d{1,3}\\b',
  ];
  const rules = patterns.map((pattern) => ({ enabled: true, pattern, note: '', color: '#f59e0b' }));
  await saveTerminalPreferences({ keywordHighlight: { enabled: true, rules } });
  await core.close();
}

function createLog(): string {
  const line = (index: number) =>
    `2026-03-01 10:00:${(index % 60) + 10} INFO request ${index * 7919} served from cache in ${index % 97} ms\n`;
  const lines = Array.from({ length: 2000 }, (_, index) => line(index)).join('');
  // `repeat` drops the fraction, so the log ends with a whole line, slightly below the 12 MB.
  return lines.repeat((megabytes * 1e6) / lines.length);
}

/** `showLog` has the shell print the log, and gives the milliseconds until the line behind it is there. */
function defineShowLog(): void {
  // Runs inside the page, so it can use nothing from this module; the round comes in as an
  // argument.
  const showLog = async (round: number) => {
    const rows = document.querySelector('.xterm-rows') as HTMLElement;
    const field = document.querySelector('.xterm textarea') as HTMLElement;
    const clipboardData = new DataTransfer();
    // The shell turns `end$((3))` into `end3`. The typed command shows only the first form, so the
    // wait below can't end on it.
    clipboardData.setData('text/plain', `clear; cat log; echo end$((${round}))`);
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
    // Lets the pasted command be echoed and drawn before the clock starts.
    await new Promise((resolve) => setTimeout(resolve, 300));
    const start = performance.now();
    field.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Enter', code: 'Enter', keyCode: 13, bubbles: true }),
    );
    // Looks once a frame, so the result is exact to about one frame. The rows hold just what is on
    // the screen, where the last line ends up.
    while (!rows.textContent?.includes(`end${round}`)) await new Promise(requestAnimationFrame);
    return performance.now() - start;
  };
  Object.assign(window, { showLog });
}

async function openBareTerminal(context: BrowserContext, log: string, rows: number): Promise<void> {
  const page = await context.newPage();
  const { resolve } = createRequire(import.meta.url);
  await page.addStyleTag({ path: resolve('@xterm/xterm/css/xterm.css') });
  await page.addScriptTag({ path: resolve('@xterm/xterm') });
  // The function is sent to the page as text, hence the values passed in as an array. Line feeds
  // become CR LF there, since no remote terminal adds the carriage return.
  await page.evaluate(
    ([text, length, rows]) => {
      document.title = 'bare';
      const { Terminal } = window as unknown as typeof import('@xterm/xterm');
      const terminal = new Terminal({ cols: 46, rows, fontSize: 13, lineHeight: 1.25 });
      terminal.open(document.body);
      const showLog = async () => {
        const start = performance.now();
        let isParsed = Promise.resolve();
        // One piece a frame: nearly 12,000,000 characters make 46 pieces, and so at least 46
        // frames.
        for (let at = 0; at < text.length; at += length) {
          const piece = text.slice(at, at + length);
          // Pieces are parsed in the order written, so the promise of the last one stands for them
          // all.
          isParsed = new Promise((parsed) => terminal.write(piece, parsed));
          await new Promise(requestAnimationFrame);
        }
        await isParsed;
        // Parsed isn't drawn yet: the screen follows with a frame.
        await new Promise(requestAnimationFrame);
        return performance.now() - start;
      };
      Object.assign(window, { showLog });
    },
    [log.replaceAll('\n', '\r\n'), frameLength, rows] as const,
  );
}
