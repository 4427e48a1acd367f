/*
 * Measures how much work the chat makes for a page of a phone's size. A data folder is filled with
 * a long conversation and a profile that points to a local model, then the built app is started on
 * it and opened in Chromium. First the conversation is opened several times, then a question makes
 * the model send 200 pages at once and go on in small pieces. The second measure depends on this
 * order, since it needs the chat to be still open and the pages to be on the screen.
 */
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from '@playwright/test';
import { saveAIConversation } from '#ai/conversations/conversation-store.host.ts';
import { saveAISettings } from '#ai/settings/ai-settings-store.host.ts';
import { createBuiltinProfile } from '#ai/settings/builtin-profile.ts';
import { getAISettings } from '#ai/settings/stored-ai-settings.ts';
import type { AIConversation, MessageRecord } from '#contract/ssh/agent-conversation.ts';
import { startApp } from '#e2e/app.ts';
import { findChromium } from '#e2e/find-chromium.ts';
import { openLinkedHost } from './linked-host.ts';
import { pageWork } from './page-work.ts';
import { median, type Row } from './row.ts';

const rounds = 5;
/**
 * Must be a multiple of 4. `open` waits for `Answer 1999.`, and only messages whose index leaves 3
 * when divided by 4 are answers.
 */
const messageCount = 2000;
const pageCount = 200;
const tokensPerSecond = 200;
/** So that the page has taken in what came at once. */
const pauseMs = 4000;
const measureMs = 8000;

/** A phone's processor takes so many times longer. */
const slowdown = 4;

/** The chat on a phone, by the work that it makes: so other programs on the machine don't count. */
export async function rows(): Promise<Row[]> {
  const dataFolder = await mkdtemp(join(tmpdir(), 'velmora-bench-'));
  const service = await startEndlessModel();
  await fillLibrary(dataFolder, service.url);
  const app = await startApp(dataFolder);
  const browser = await chromium.launch({ executablePath: findChromium() });
  try {
    const page = await browser.newPage({ viewport: { width: 390, height: 844 } });
    await page.goto(app.address);
    const console = page.getByRole('button', { name: 'AI Console' });
    await console.waitFor();
    // The other screens are loaded by then.
    await page.waitForTimeout(5000);
    const openings: number[] = [];
    for (let round = 0; round < rounds; round++) {
      const work = await pageWork(browser, () => open(page));
      // The times of all pieces of work are added up and scaled to the phone.
      openings.push(slowdown * work.reduce((sum, time) => sum + time, 0));
      // After the last round the chat stays open, because the question is typed into it next.
      if (round < rounds - 1) await page.getByRole('button', { name: 'Back', exact: true }).click();
      await page.waitForTimeout(800);
    }
    await page.getByRole('textbox', { name: 'AI chat input' }).fill('Tell me all');
    await page.getByRole('button', { name: 'Send message' }).click();
    await page.getByText(`Page ${pageCount} ends`).waitFor({ timeout: 60_000 });
    // The model falls silent for the same time after its 200 pages, so the small pieces are
    // flowing when the measuring starts.
    await page.waitForTimeout(pauseMs);
    const work = await pageWork(browser, () => page.waitForTimeout(measureMs));
    // Each piece of work is scaled before the wait is sought. The wait isn't proportional to the
    // work, so scaling the result would give another figure.
    const wait = longestWait(work.map((time) => time * slowdown));
    const limit = { unit: 'ms', bar: 1, better: 'lower' } as const;
    return [
      {
        what: `A conversation of ${messageCount} messages opens`,
        ours: median(openings),
        yardstick: 300,
        ...limit,
      },
      {
        what: `Wait of a tap (95 %) while an answer of ${pageCount} pages grows`,
        ours: wait,
        yardstick: 1000 / 60,
        ...limit,
      },
    ];
  } finally {
    await browser.close();
    await app.stop();
    service.stop();
    await rm(dataFolder, { recursive: true });
  }
}

/** Until the newest message is painted and the page is free. */
const open = (page: Page): Promise<void> =>
  page.evaluate(
    async (last) => {
      // The click is made inside the page, so the loop can look for the last answer at every
      // frame. When the text is there, one more frame lets it be painted, and the timer fires only
      // once the page is free again.
      document.querySelector<HTMLElement>('[aria-label="AI Console"]')?.click();
      const isShown = () => document.querySelector('[role=log]')?.textContent?.includes(last);
      while (!isShown()) await new Promise(requestAnimationFrame);
      await new Promise(requestAnimationFrame);
      await new Promise((resolve) => setTimeout(resolve));
    },
    `Answer ${messageCount - 1}.`,
  );

/** Taps come at any time: 95 % of them have to wait no longer than this. */
function longestWait(tasks: number[]): number {
  // The share of the time in which a tap would wait longer than `wait`, since a tap does so in all
  // but the last `wait` ms of a task. Five tasks of 100 ms in 8000 ms give 0.0625 for no wait. At
  // 20 ms they give 5 × 80 / 8000 = 0.05, and the search stops.
  const share = (wait: number) => tasks.reduce((sum, task) => sum + Math.max(0, task - wait), 0) / measureMs;
  let wait = 0;
  while (share(wait) > 0.05) wait += 0.5;
  return wait;
}

async function fillLibrary(dataFolder: string, url: string): Promise<void> {
  // This host must be closed before the app opens the same folder, which is why it lives only
  // within this function.
  const host = await openLinkedHost(dataFolder);
  const settings = await getAISettings();
  // The later fields replace those of the built-in profile, so that the requests go to the local
  // service in the format of OpenAI.
  const profile = { ...createBuiltinProfile('ollama', 'mine'), apiType: 'openai', baseUrl: url } as const;
  await saveAISettings({
    ...settings,
    enabled: true,
    disclaimerAccepted: true,
    builtin: { activeProfileId: 'mine', profiles: [profile] },
  });
  await saveAIConversation(longConversation());
  await host.close();
}

/** Questions, answers with some Markdown, and runs with their output. */
function longConversation(): AIConversation {
  const createdAt = 1;
  // In each group of four messages, the first is a question, two are runs and the last is an
  // answer.
  const messages = Array.from({ length: messageCount }, (_, index): MessageRecord => {
    const id = `message-${index}`;
    if (index % 4 === 0) return { id, role: 'user', createdAt, content: `Question ${index}` };
    if (index % 4 !== 3) {
      const result = { output: 'load average: 0.00\n'.repeat(50), exitCode: 0, durationMs: 10 };
      const run = { executionId: id, name: 'terminal_execute', state: 'succeeded', result } as const;
      return { id, role: 'tool', createdAt, toolExecution: { ...run, arguments: { command: 'uptime' } } };
    }
    return { id, role: 'assistant', createdAt, content: `${paragraphs(2)}Answer ${index}.` };
  });
  return { id: 'long', scopeType: 'global', messages, createdAt, updatedAt: createdAt };
}

const paragraphs = (count: number): string =>
  'The **disk** is nearly full, because the `logs` were never cleaned up by anybody.\n\n- one\n- two\n\n'.repeat(
    count,
  );

/** Says 200 pages at once, and then goes on as fast as a good model. */
async function startEndlessModel() {
  const server = createServer((request, response) => {
    const say = (content: string) =>
      response.write(`data: ${JSON.stringify({ choices: [{ index: 0, delta: { content } }] })}\n\n`);
    request.resume();
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    for (let page = 1; page <= pageCount; page++)
      say(`## Page ${page}\n\n${paragraphs(30)}Page ${page} ends.\n\n`);
    // Pieces of up to 4 characters stand for tokens. The `s` flag lets the dot match line breaks
    // too, without which the Markdown would lose its paragraphs.
    const words = paragraphs(1).match(/.{1,4}/gs) ?? [];
    let next = 0;
    const start = Date.now() + pauseMs;
    // Ticks every 5 ms, but says nothing until the pause is over. The words start again from the
    // first when they run out. The response is never ended here, so the timer runs until the other
    // side closes it.
    const timer = setInterval(() => {
      if (Date.now() > start) say(words[next++ % words.length] ?? '');
    }, 1000 / tokensPerSecond);
    response.on('close', () => clearInterval(timer));
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    stop() {
      // `close` only stops new connections. The endless answers would keep the server alive if
      // they weren't cut off as well.
      server.close();
      server.closeAllConnections();
    },
  };
}
