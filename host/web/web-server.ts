import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { WebSocketServer } from 'ws';
import { hostAddress } from '#contract/host-addresses.ts';
import { closeCode } from '#contract/link.ts';
import type { OpenHostCore } from '#host/create-host-core.ts';
import type { LinkServer } from '#host/link-server.ts';
import { sendAppFile } from './app-file.ts';
import { commonHeaders } from './common-headers.ts';
import { isFromOtherUser } from './connection-owner.ts';
import { EntryPage } from './entry-page.ts';
import { isSignedFile } from './file-signature.ts';
import { lastWorker } from './leftovers.ts';
import { listenLocally } from './listen-locally.ts';
import { openLogin } from './login.ts';
import { meetPage } from './meet-page.ts';
import { sendMessage } from './message-page.ts';
import { messages } from './messages.ts';
import type { OneTimeCodes } from './one-time-codes.ts';
import { comesFromElsewhere, isForPage, type OwnAddress, readOwnAddress } from './own-address.ts';
import { PageFiles } from './page-files.ts';
import { pagePolicy } from './page-policy.ts';

export interface WebServerOptions {
  core: OpenHostCore;
  link: LinkServer;
  dataFolder: string;
  codes: OneTimeCodes;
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

/** The last one leads into the app from outside: a shortcut to the terminal used last. */
const entries = ['/', '/index.html', '/active-terminal'];

/** Nobody but the user's own page gets past it: behind it lie shells and passwords. */
export async function startWebServer(options: WebServerOptions): Promise<WebServer> {
  const { core, link, codes, onStranger } = options;
  const login = openLogin(options.dataFolder, core.services.sealing, () => port);
  const entryPage = new EntryPage(options.pageFolder);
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
    socket.on('error', () => {});
    answerUpgrade(request, socket, head).catch(() => refuseUpgrade(socket));
  });
  await listenLocally(server, options.port);
  const { port } = server.address() as AddressInfo;

  return {
    port,
    async close() {
      server.close();
      await link.close();
      for (const socket of sockets.clients) socket.terminate();
      server.closeAllConnections();
    },
  };

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (await isFromOtherUser(request.socket)) return sendMessage(response, 403, messages.otherUser);
    const own = readOwnAddress(request);
    const url = own && URL.parse(request.url ?? '', own.origin);
    if (!own || url?.origin !== own.origin) return sendMessage(response, 403, messages.foreign);
    if (request.method !== 'GET' && request.method !== 'HEAD')
      return sendMessage(response, 405, messages.missing);
    if (url.pathname.startsWith(hostAddress.signInReturn)) return acceptReturn(url, request, response);
    const { origin = own.origin } = request.headers;
    if (origin !== own.origin) return sendMessage(response, 403, messages.foreign);
    if (request.headers['service-worker']) return sendLastWorker(response);

    if (entries.includes(url.pathname)) await answerEntry(url, own, request, response);
    else if (url.pathname === hostAddress.login) turnAway(response);
    else if (url.pathname === hostAddress.file) await answerFile(url, own, request, response);
    else if (!(await pageFiles.send(url.pathname, request, response)))
      sendMessage(response, 404, messages.missing);
  }

  async function answerEntry(
    url: URL,
    own: OwnAddress,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    if (!isForPage(request)) return sendMessage(response, 403, messages.intercepted);
    // A page that the browser loads ahead would take the sessions too, and spend the code. An error makes it wait.
    if (request.headers['sec-purpose']) return sendMessage(response, 503, messages.stranger);
    const code = url.searchParams.get('code');
    if (code && request.method === 'GET' && codes.take(code))
      return sendEntry(request, response, await login.letIn(own));
    // Opening the app takes the sessions from the page that has them, so no other site may do it by itself.
    if (comesFromElsewhere(request)) return sendMessage(response, 200, messages.ask(url.pathname));
    if (code) response.writeHead(303, { location: '/' }).end();
    else if (url.pathname === '/active-terminal') showTerminal(response);
    else if (await login.keyAt(own).catch(() => null)) await sendEntry(request, response);
    else {
      onStranger();
      sendMessage(response, 503, messages.locked);
    }
  }

  async function sendEntry(request: IncomingMessage, response: ServerResponse, key?: Buffer): Promise<void> {
    const page = await entryPage.write(key);
    if (!page) return sendMessage(response, 503, messages.notBuilt);
    response.writeHead(200, {
      ...commonHeaders,
      ...pagePolicy(request, page.scriptSources),
      'content-type': 'text/html; charset=utf-8',
      // Out of the browser's cache any script of this address could read it.
      'cache-control': 'no-store',
    });
    response.end(page.html);
  }

  function turnAway(response: ServerResponse): void {
    onStranger();
    sendMessage(response, 401, messages.stranger);
  }

  async function answerUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    const own = readOwnAddress(request);
    const url = own && URL.parse(request.url ?? '', own.origin);
    if (!own || url?.pathname !== hostAddress.link || request.headers.origin !== own.origin)
      return refuseUpgrade(socket);
    if (await isFromOtherUser(request.socket)) return refuseUpgrade(socket);
    const key = await login.keyAt(own);
    const { mark } = entryPage;
    sockets.handleUpgrade(request, socket, head, (opened) => {
      const pageNonce = url.searchParams.get('nonce') ?? '';
      if (url.searchParams.get('run') !== mark.run) opened.close(closeCode.outdatedPage);
      else meetPage(opened, { key, mark, pageNonce }, () => link.accept(opened));
    });
  }

  function acceptReturn(url: URL, request: IncomingMessage, response: ServerResponse): void {
    const isAwaited = request.method === 'GET' && core.acceptSignInReturn(url);
    sendMessage(response, isAwaited ? 200 : 403, isAwaited ? messages.signedIn : messages.strayReturn);
  }

  async function answerFile(
    url: URL,
    own: OwnAddress,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    if (!isSignedFile(url, await login.keyAt(own), entryPage.mark))
      return sendMessage(response, 403, messages.foreign);
    const path = await core.locateFile(url.searchParams.get('uri') ?? '').catch(() => null);
    if (!path || !(await sendAppFile(path, request, response))) sendMessage(response, 404, messages.missing);
  }

  function showTerminal(response: ServerResponse): void {
    core.openLink({ route: 'active-terminal' });
    if (link.hasPage()) sendMessage(response, 200, messages.shownElsewhere);
    else response.writeHead(303, { location: '/' }).end();
  }
}

const pathOf = (request: IncomingMessage): string => request.url?.split('?', 1)[0] ?? '';

function sendLastWorker(response: ServerResponse): void {
  response.writeHead(200, {
    ...commonHeaders,
    'content-type': 'text/javascript',
    'cache-control': 'no-store',
  });
  response.end(lastWorker);
}

function refuseUpgrade(socket: Duplex): void {
  socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n');
}
