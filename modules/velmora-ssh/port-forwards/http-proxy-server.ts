import {
  createServer,
  type IncomingMessage,
  request,
  type Server,
  type ServerResponse,
  STATUS_CODES,
} from 'node:http';
import type { Duplex } from 'node:stream';
import { limitAnswer } from '#modules/velmora-ssh/connection/limit-answer.ts';
import type { Destination } from '#modules/velmora-ssh/connection/reach.ts';
import { joinStreams } from './join-streams.ts';

/** A proxy for browsers and other programs: CONNECT for everything encrypted, plain requests for the rest. */
export function createHTTPProxy(open: (target: Destination) => Promise<Duplex>): Server {
  // An upload may take as long as it wants.
  const server = createServer({ requestTimeout: 0 });
  server.on('connect', async (asked: IncomingMessage, client: Duplex, early: Buffer) => {
    client.on('error', () => {});
    try {
      const way = await open(destinationOf(new URL(`http://${asked.url}`)));
      client.write('HTTP/1.1 200 Connection established\r\n\r\n');
      if (early.length) way.write(early);
      joinStreams(client, way);
    } catch {
      client.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
    }
  });
  server.on('request', (asked, answer) => forward(asked, answer, open));
  return server;
}

const destinationOf = ({ hostname, port }: URL): Destination => ({
  host: hostname,
  port: Number(port) || 80,
});

async function forward(
  asked: IncomingMessage,
  answer: ServerResponse,
  open: (target: Destination) => Promise<Duplex>,
): Promise<void> {
  const fail = (status: number) => {
    if (answer.headersSent) answer.destroy();
    else answer.writeHead(status, STATUS_CODES[status]).end();
  };
  // Anything but a whole address is meant for the proxy itself.
  const target = URL.parse(asked.url ?? '');
  if (target?.protocol !== 'http:') return fail(400);
  try {
    const way = await open(destinationOf(target));
    if (answer.destroyed) return void way.destroy();
    const onward = request({
      createConnection: () => way,
      method: asked.method,
      path: target.pathname + target.search,
      headers: { ...withoutHopHeaders(asked.headers), host: target.host, connection: 'close' },
    });
    limitAnswer(onward);
    onward.on('error', () => fail(502));
    // Without an error too: over an answer that can't be passed on.
    onward.on('close', () => answer.headersSent || fail(502));
    onward.on('response', (received) => {
      const { statusCode = 502, statusMessage, headers } = received;
      received.on('error', () => answer.destroy());
      try {
        answer.writeHead(statusCode, statusMessage, withoutHopHeaders(headers));
        // The first event of a stream may be hours away.
        answer.flushHeaders();
      } catch {
        // Node reads more kinds of answers than it writes.
        onward.destroy();
        return;
      }
      received.pipe(answer);
    });
    answer.on('close', () => onward.destroy());
    asked.pipe(onward);
  } catch {
    fail(502);
  }
}

/** These are about the connection to the proxy, not about the request. What trails a body is left out. */
function withoutHopHeaders(headers: IncomingMessage['headers']): IncomingMessage['headers'] {
  const named = (headers.connection ?? '').split(',').map((name) => name.trim().toLowerCase());
  const own = new Set([
    'connection',
    'keep-alive',
    'proxy-authorization',
    'proxy-connection',
    'trailer',
    ...named,
  ]);
  return Object.fromEntries(Object.entries(headers).filter(([name]) => !own.has(name)));
}
