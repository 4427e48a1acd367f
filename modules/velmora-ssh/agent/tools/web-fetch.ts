/*
 * Fetches a web page for the model and gives it as text. Preparing reads the address into one
 * normal form, which is then shown, judged and fetched alike. Running it fetches under a time
 * limit, decodes the body, turns HTML into text and clips the result.
 */
import { risk } from '#modules/velmora-ssh/agent/approval/risk.ts';
import { fetchPage, type Network, readWebAddress } from '#modules/velmora-ssh/agent/web/fetch-page.ts';
import { pageText } from '#modules/velmora-ssh/agent/web/page-text.ts';
import { clip } from './clipped-text.ts';
import { explanation } from './on-host.ts';
import { type Tool, ToolFailure } from './tool.ts';

const timeMs = 30_000;

export function createWebFetch(network: Network): Tool {
  return {
    name: 'web_fetch',
    description: 'Reads a page of the open internet as text. Not for servers of the user: use curl there.',
    parameters: {
      type: 'object',
      properties: { url: { type: 'string' }, explanation },
      required: ['url'],
    },
    prepare(input, context) {
      const url = readWebAddress(input.text('url').trim()).href;
      return {
        arguments: { url },
        // An address can carry away what a model knows. So it has to be the user's own, or tell little where nobody is asked.
        ...(context.policy === 'auto' && { told: context.hearsay.weigh(null, url, context) }),
        risk: risk('reads', { addresses: [url] }),
        async run(signal) {
          // Starts with the run, so time spent waiting for approval doesn't count. It covers the
          // making of the text as well as the fetch.
          const limit = AbortSignal.timeout(timeMs);
          try {
            // Without `await` a rejection would pass by the `catch` below.
            return await read(url, AbortSignal.any([signal, limit]));
          } catch (error) {
            // Both signals end the fetch in the same way. Only when the turn itself goes on is it
            // reported as a timeout.
            if (limit.aborted && !signal.aborted) throw new ToolFailure('The page timed out.');
            throw error;
          }
        },
      };
    },
  };

  async function read(address: string, signal: AbortSignal) {
    const { url, status, contentType, body } = await fetchPage(address, signal, network);
    // A zero byte marks the body as binary, whatever type the server states.
    if (body.includes(0)) throw new ToolFailure(`This is no text (${contentType}).`);
    const charset = /charset="?([\w-]+)/i.exec(contentType)?.[1] ?? 'utf-8';
    const raw = decode(body, charset);
    // A page sent under another type is still known by how it begins.
    const isPage = /html/.test(contentType) || /^\s*<(!doctype|html)/i.test(raw);
    const text = isPage ? await pageText(raw, signal) : raw;
    // An error page is given as text too; a 404 only sets the exit code to 1.
    return { output: clip(`${url}\nHTTP ${status}\n\n${text}`), exitCode: status < 400 ? 0 : 1 };
  }
}

/**
 * `TextDecoder` throws on a charset it doesn't know. The body is then read as UTF-8.
 */
function decode(body: Buffer, charset: string): string {
  try {
    return new TextDecoder(charset).decode(body);
  } catch {
    return body.toString();
  }
}
