import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { WebSocketServer } from 'ws';
import { hostAddress } from '#contract/host-addresses.ts';
import type { OpenHostCore } from '#host/create-host-core.ts';
import type { LinkServer } from '#host/link-server.ts';
import { sendAppFile } from './app-file.ts';
import { isFromOtherUser } from './connection-owner.ts';
import { listenLocally } from './listen-locally.ts';
import type { Login } from './login.ts';
import { sendMessage, sendPageKey } from './message-page.ts';
import { messages } from './messages.ts';
import type { OneTimeCodes } from './one-time-codes.ts';
import { comesFromElsewhere, type OwnAddress, readOwnAddress } from './own-address.ts';
import { PageFiles } from './page-files.ts';
import { pagePolicy } from './page-policy.ts';

export interface WebServerOptions {
  core: OpenHostCore;
  link: LinkServer;
  login: Login;
  codes: OneTimeCodes;
  /** Codes that stood on a command line, where other users of the machine can read them. */
  ownUserCodes: ReadonlySet<string>;
  /** Where the built page lies. */
  pageFolder: string;
  /** The next free one when it is taken; 0 for any. */
  port: number;
  /** Somebody stands before the door without a code. */
  onStranger(): void;
}

export interface WebServer {
  port: number;
  close(): Promise<void>;
}

/** The second one leads into the app from outside: a shortcut to the terminal used last. */
const entries = ['/', '/active-terminal'];

/** Nobody but the user's own page gets past it: behind it lie shells and passwords. */
export async function startWebServer(options: WebServerOptions): Promise<WebServer> {
  const { core, link, login, codes, ownUserCodes, onStranger } = options;
  const pageFiles = new PageFiles(options.pageFolder);
  const sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false });

  const server = createServer((request, response) => {
    answer(request, response).catch((error) => {
      console.error(`The host could not answer ${request.method} ${pathOf(request)}.`, error);
      if (response.headersSent) response.destroy();
      else sendMessage(response, 500, messages.failed);
    });
  });
  server.on('upgrade', (request, socket, head) => {
    if (!mayLink(request)) return refuseUpgrade(socket);
    sockets.handleUpgrade(request, socket, head, (opened) => link.accept(opened));
  });
  await listenLocally(server, options.port);

  return {
    port: (server.address() as AddressInfo).port,
    async close() {
      server.close();
      await link.close();
      server.closeAllConnections();
    },
  };

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const own = readOwnAddress(request);
    const url = own && URL.parse(request.url ?? '', own.origin);
    if (!own || url?.origin !== own.origin) return sendMessage(response, 403, messages.foreign);
    if (request.method !== 'GET' && request.method !== 'HEAD')
      return sendMessage(response, 405, messages.missing);
    // The one request without a credential: an awaited state stands in for it.
    if (url.pathname.startsWith(hostAddress.signInReturn)) return acceptReturn(url, request, response);
    const { origin = own.origin } = request.headers;
    if (origin !== own.origin) return sendMessage(response, 403, messages.foreign);

    const code = url.pathname === '/' && url.searchParams.get('code');
    if (code && (await mayEnter(code, request))) {
      response.setHeader('set-cookie', login.cookieFor(own.port));
      return sendPageKey(response, login.pageKey);
    }
    // Opening the app takes the sessions from the page that has them, so no other site may do it by itself.
    if (entries.includes(url.pathname) && comesFromElsewhere(request))
      return sendMessage(response, 200, messages.ask(url.pathname));
    if (!login.hasCookie(request.headers.cookie, own.port) || url.pathname === '/login') {
      // Browsers ask for some files of a page without its cookies.
      if (url.pathname === '/' || url.pathname === '/login') onStranger();
      return sendMessage(response, 401, code ? messages.spentCode : messages.stranger);
    }
    if (code) response.writeHead(303, { location: '/' }).end();
    else if (url.pathname === hostAddress.file) await answerFile(url, request, response);
    else if (url.pathname === '/active-terminal') showTerminal(response);
    else if (url.pathname === '/') await answerEntry(own, request, response);
    else if (!(await pageFiles.send(url.pathname, request, response)))
      sendMessage(response, 404, messages.missing);
  }

  async function mayEnter(code: string, request: IncomingMessage): Promise<boolean> {
    // A browser that loads ahead may throw the answer away, and the code would be spent.
    if (request.method !== 'GET' || request.headers['sec-purpose']) return false;
    if (ownUserCodes.has(code) && (await isFromOtherUser(request.socket))) return false;
    return codes.take(code);
  }

  function mayLink(request: IncomingMessage): boolean {
    const own = readOwnAddress(request);
    const url = own && URL.parse(request.url ?? '', own.origin);
    return (
      own !== null &&
      url?.pathname === hostAddress.link &&
      request.headers.origin === own.origin &&
      login.hasCookie(request.headers.cookie, own.port) &&
      login.hasKey(url.searchParams.get('key'))
    );
  }

  function acceptReturn(url: URL, request: IncomingMessage, response: ServerResponse): void {
    const isAwaited = request.method === 'GET' && core.acceptSignInReturn(url);
    sendMessage(response, isAwaited ? 200 : 403, isAwaited ? messages.signedIn : messages.strayReturn);
  }

  async function answerFile(url: URL, request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!login.hasKey(url.searchParams.get('key'))) return sendMessage(response, 403, messages.foreign);
    const path = await core.locateFile(url.searchParams.get('uri') ?? '').catch(() => null);
    if (!path || !(await sendAppFile(path, request, response))) sendMessage(response, 404, messages.missing);
  }

  async function answerEntry(
    own: OwnAddress,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    const headers = { ...pagePolicy(own.host), 'set-cookie': login.cookieFor(own.port) };
    if (!(await pageFiles.send('/index.html', request, response, headers)))
      sendMessage(response, 503, messages.notBuilt);
  }

  function showTerminal(response: ServerResponse): void {
    core.openLink({ route: 'active-terminal' });
    if (link.hasPage()) sendMessage(response, 200, messages.shownElsewhere);
    else response.writeHead(303, { location: '/' }).end();
  }
}

const pathOf = (request: IncomingMessage): string => request.url?.split('?', 1)[0] ?? '';

function refuseUpgrade(socket: Duplex): void {
  socket.on('error', () => {});
  socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n');
}
