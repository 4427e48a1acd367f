import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { type BrowserContext, chromium } from '@playwright/test';
import { findChromium } from '#e2e/find-chromium.ts';

export interface BareBrowser {
  /** Runs an expression in the page with this title, in front of the others, and gives what it resolves to. */
  evaluate<Result>(title: string, expression: string): Promise<Result>;
  close(): Promise<void>;
}

/**
 * A browser that Playwright prepares and then leaves alone. While it is there, it reads along with every WebSocket, which
 * costs more than all that the page does.
 */
export async function openBareBrowser(
  prepare: (context: BrowserContext) => Promise<void>,
): Promise<BareBrowser> {
  const folder = await mkdtemp(join(tmpdir(), 'velmora-bench-'));
  const browser = spawn(
    findChromium(),
    [
      ...['--headless', '--no-sandbox', '--remote-debugging-port=0', `--user-data-dir=${folder}`],
      ...['--window-size=390,844', '--disable-background-networking', '--disable-component-update'],
      'about:blank',
    ],
    { stdio: ['ignore', 'ignore', 'pipe'] },
  );
  const address = await debuggingAddress(createInterface({ input: browser.stderr }));
  const close = async () => {
    // What was started may be a script, whose end the browser would survive.
    const ending = await chromium.connectOverCDP(address);
    await (await ending.newBrowserCDPSession()).send('Browser.close');
    if (browser.exitCode === null) await once(browser, 'exit');
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  };
  try {
    const prepared = await chromium.connectOverCDP(address);
    await prepare(prepared.contexts()[0] as BrowserContext);
    await prepared.close();
  } catch (error) {
    await close();
    throw error;
  }
  return {
    close,
    async evaluate(title, expression) {
      const pages = (await (await fetch(`${address}/json`)).json()) as Record<string, string>[];
      const page = pages.find((each) => each.type === 'page' && each.title === title);
      if (!page?.webSocketDebuggerUrl) throw new Error(`No page has the title ${title}.`);
      await fetch(`${address}/json/activate/${page.id}`);
      const socket = new WebSocket(page.webSocketDebuggerUrl);
      await once(socket, 'open');
      const params = { expression, awaitPromise: true, returnByValue: true };
      socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params }));
      const [{ data }] = (await once(socket, 'message')) as [MessageEvent<string>];
      socket.close();
      const { result } = JSON.parse(data);
      if (result.exceptionDetails) throw new Error(JSON.stringify(result.exceptionDetails));
      return result.result.value;
    },
  };
}

async function debuggingAddress(lines: AsyncIterable<string>): Promise<string> {
  for await (const line of lines) {
    const host = /^DevTools listening on ws:\/\/([^/]+)/.exec(line)?.[1];
    if (host) return `http://${host}`;
  }
  throw new Error('The browser ended before it could be reached.');
}
