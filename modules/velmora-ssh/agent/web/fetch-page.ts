import { lookup } from 'node:dns/promises';
import { once } from 'node:events';
import * as http from 'node:http';
import * as https from 'node:https';
import { connect, isIP, type Socket } from 'node:net';
import { ToolFailure } from '#modules/velmora-ssh/agent/tools/tool.ts';
import { unlessAborted } from '#modules/velmora-ssh/connection/deadline.ts';
import { encrypt } from '#modules/velmora-ssh/connection/encrypt.ts';
import { limitAnswer } from '#modules/velmora-ssh/connection/limit-answer.ts';
import { readStart } from '#modules/velmora-ssh/connection/read-body.ts';
import { isPublicAddress } from './public-address.ts';

export interface Page {
  url: string;
  status: number;
  contentType: string;
  body: Buffer;
}

/** The way to a web server. Tests put their own in place of it; the product has no switch for that. */
export interface Network {
  resolve(name: string): Promise<string[]>;
  connect(address: string, port: number): Socket;
}

export const openNetwork: Network = {
  resolve: async (name) => (await lookup(name, { all: true })).map(({ address }) => address),
  connect: (host, port) => connect({ host, port }),
};

const bodyLimit = 2 * 1024 * 1024;
const redirectLimit = 5;

/** Gets a page of the open internet, and of nowhere else, whatever names and redirects say. */
export async function fetchPage(address: string, signal: AbortSignal, network: Network): Promise<Page> {
  let url = readWebAddress(address);
  for (let redirects = 0; redirects <= redirectLimit; redirects++) {
    const response = await request(url, signal, network);
    const { statusCode: status = 0, headers } = response;
    const target = status >= 300 && status < 400 && headers.location;
    if (!target) {
      const body = await readPage(response, signal);
      return { url: url.href, status, contentType: headers['content-type'] ?? '', body };
    }
    response.destroy();
    url = readWebAddress(target, url);
  }
  throw new ToolFailure('The page leads from one address to the next without an end.');
}

export function readWebAddress(address: string, base?: URL): URL {
  const url = URL.parse(address, base?.href);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) {
    throw new ToolFailure(
      'Only pages at http:// and https:// addresses can be read, without a login in them.',
    );
  }
  return url;
}

async function request(url: URL, signal: AbortSignal, network: Network): Promise<http.IncomingMessage> {
  // The address that was looked at is the one connected to: a name may lead elsewhere the next time.
  const name = url.hostname.replace(/^\[|\]$/g, '');
  const target = await findAddress(name, signal, network);
  const isSecure = url.protocol === 'https:';
  const defaultPort = isSecure ? 443 : 80;
  const options: http.RequestOptions = {
    defaultPort,
    headers: { accept: 'text/html, text/*, application/json;q=0.9, */*;q=0.5', 'user-agent': 'Velmora' },
  };
  const socket = network.connect(target, Number(url.port) || defaultPort);
  // Also when the request is over.
  socket.on('error', () => {});
  try {
    const stream = isSecure ? await encrypt(name, socket, signal) : socket;
    const { request: send } = isSecure ? https : http;
    const sent = send(url, { ...options, createConnection: () => stream });
    limitAnswer(sent);
    const cancel = () => void sent.destroy();
    signal.addEventListener('abort', cancel);
    // What follows the head may be wrong, too, before anybody has it.
    sent.on('error', () => {});
    sent.on('close', () => signal.removeEventListener('abort', cancel)).end();
    const [response] = (await once(sent, 'response')) as [http.IncomingMessage];
    return response.on('error', () => {});
  } catch (error) {
    socket.destroy();
    signal.throwIfAborted();
    throw new ToolFailure(`The page can't be reached: ${(error as Error).message}`);
  }
}

async function findAddress(name: string, signal: AbortSignal, network: Network): Promise<string> {
  const addresses = isIP(name)
    ? [name]
    : await unlessAborted(signal, network.resolve(name)).catch(() => {
        signal.throwIfAborted();
        throw new ToolFailure(`There is no server of the name ${name}.`);
      });
  const [first] = addresses;
  // One inner address among others is reason enough for doubt.
  if (!first || !addresses.every(isPublicAddress)) {
    throw new ToolFailure('This address is not on the open internet. For pages of a server use curl there.');
  }
  return addresses.find((address) => isIP(address) === 4) ?? first;
}

async function readPage(response: http.IncomingMessage, signal: AbortSignal): Promise<Buffer> {
  try {
    return await readStart(response, bodyLimit);
  } catch {
    signal.throwIfAborted();
    throw new ToolFailure('The page broke off.');
  } finally {
    response.destroy();
  }
}
