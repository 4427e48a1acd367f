import { once } from 'node:events';
import * as http from 'node:http';
import * as https from 'node:https';
import { type Failure, namedFailure } from '#contract/failure.ts';
import { asRejection, plainFailure } from '#modules/velmora-ssh/connection/connect-failure.ts';
import { limitAnswer } from '#modules/velmora-ssh/connection/limit-answer.ts';
import { readBody } from '#modules/velmora-ssh/connection/read-body.ts';
import { leadThrough, type WebProxy } from '#modules/velmora-ssh/connection/web-connection.ts';

export interface WebAnswer {
  status: number;
  headers: http.IncomingHttpHeaders;
  body: Buffer;
}

/**
 * Sends requests to storage services. A redirect is an answer like any other: followed, it would decide where the
 * library goes. Connections stay open for the next request.
 */
export interface WebClient {
  send(
    method: string,
    url: string,
    headers?: http.OutgoingHttpHeaders,
    body?: Buffer | string,
    limits?: WebLimits,
  ): Promise<WebAnswer>;
  close(): void;
}

export interface WebLimits {
  /** Given up after that, however much has arrived. */
  limitMs?: number | undefined;
  /** Bytes of an answer that brings what was asked for. Without it, and for all other answers, 1 MB is enough. */
  largestAnswer?: number | undefined;
}

const usualAnswer = 1024 * 1024;
/** Without a byte in either direction. The next sync waits that long behind a server that has fallen silent. */
const silenceMs = 20_000;
/** An answer that brings less in that time would never end. */
const leastBytes = 4096;

export function createWebClient(proxy: WebProxy | null = null): WebClient {
  const options: http.AgentOptions = { keepAlive: true, timeout: silenceMs };
  const agents = { 'http:': new http.Agent(options), 'https:': new https.Agent(options) };
  if (proxy) leadThrough(agents['http:'], proxy, false);
  leadThrough(agents['https:'], proxy, true);

  async function exchange(
    method: string,
    url: string,
    headers: http.OutgoingHttpHeaders,
    body: Buffer | string,
    limits: WebLimits,
  ): Promise<WebAnswer> {
    const isSecure = url.startsWith('https:');
    const request = (isSecure ? https : http).request(url, {
      method,
      headers: method === 'GET' ? headers : { ...headers, 'content-length': Buffer.byteLength(body) },
      agent: agents[isSecure ? 'https:' : 'http:'],
    });
    limitAnswer(request);
    const giveUp = () =>
      request.destroy(plainFailure('The server does not answer (ETIMEDOUT).', { code: 'ETIMEDOUT' }));
    // The end of a long body may still lie in the system's buffers, at 10 kB a second.
    const patience = silenceMs + Buffer.byteLength(body) / 10;
    request.setTimeout(patience, giveUp);
    // A head of single letters would never end either.
    let head: NodeJS.Timeout | undefined;
    request.on('finish', () => {
      head = setTimeout(giveUp, patience);
    });
    request.on('information', () => head?.refresh());
    const limit = limits.limitMs && setTimeout(giveUp, limits.limitMs);
    let pace: NodeJS.Timeout | undefined;
    // What follows the head may be wrong, too, before anybody has it. The response reports it.
    request.on('error', () => {});
    try {
      request.end(body);
      const [response] = (await once(request, 'response')) as [http.IncomingMessage];
      clearTimeout(head);
      const { socket } = response;
      let received = socket.bytesRead;
      pace = setInterval(() => {
        if (socket.bytesRead - received < leastBytes) giveUp();
        received = socket.bytesRead;
      }, silenceMs);
      const { statusCode: status = 0, headers: answered } = response;
      const largest = (status === 200 && limits.largestAnswer) || usualAnswer;
      // A hotel's sign-in, say. Taken for the file, it would look like damage.
      const isPage =
        status === 200 && limits.largestAnswer && /^text\/html/i.test(answered['content-type'] ?? '');
      if (isPage) throw namedFailure('web_page_answered');
      return { status, headers: answered, body: await readBody(response, largest) };
    } catch (error) {
      // A server may close an idle connection just when it is used again.
      if (method === 'GET' && request.reusedSocket && (error as Failure).code === 'ECONNRESET') {
        return exchange(method, url, headers, body, limits);
      }
      throw asRejection(error);
    } finally {
      if (limit) clearTimeout(limit);
      clearTimeout(head);
      clearInterval(pace);
    }
  }

  return {
    send: (method, url, headers = {}, body = '', limits = {}) => exchange(method, url, headers, body, limits),
    close: () => {
      for (const agent of Object.values(agents)) agent.destroy();
    },
  };
}
