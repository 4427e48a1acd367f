import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createDoor, type Server, type Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { WebSocketServer } from 'ws';
import { hostAddress } from '#contract/host-addresses.ts';
import { closeCode } from '#contract/link.ts';
import { i18n } from '#core/localization/i18n.ts';
import { pageRequests } from '#core/page-requests.ts';
import type { OpenHostCore } from '#host/create-host-core.ts';
import { type LinkServer, socketOptions } from '#host/link-server.ts';
import { isFromOtherUser, tellsOwners } from '#modules/velmora-ssh/connection-owner.ts';
import { sendAppFile } from './app-file.ts';
import { commonHeaders } from './common-headers.ts';
import { Entrance } from './entrance.ts';
import { isSignedFile } from './file-signature.ts';
import { sendFramePage } from './frame-page.ts';
import { readHiddenName } from './home.ts';
import { clearing, lastWorker } from './leftovers.ts';
import { listenLocally } from './listen-locally.ts';
import { openLogin } from './login.ts';
import { meetPage } from './meet-page.ts';
import { sendMessage } from './messages.ts';
import type { OneTimeCodes } from './one-time-codes.ts';
import { isForFrame, isForPage, type OwnAddress, readOwnAddress } from './own-address.ts';
import { PageFiles } from './page-files.ts';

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
  /** The next browser of this user needs no code. */
  invite(): void;
  close(): Promise<void>;
}

/** The last one leads into the app from outside: a shortcut to the terminal used last. */
const entries = ['/', '/index.html', '/active-terminal'];

/** Nobody but the user's own page gets past it: behind it lie shells and passwords. */
export async function startWebServer(options: WebServerOptions): Promise<WebServer> {
  const { core, link, codes, onStranger } = options;
  const pageFiles = new PageFiles(options.pageFolder);
  const listening = Promise.withResolvers<number>();
  const login = openLogin(options.dataFolder, core.sealing, () => listening.promise);
  const hiddenName = await readHiddenName(options.dataFolder);
  const entrance = new Entrance({ login, codes, pageFiles, hiddenName, onStranger, showTerminal });
  const sockets = new WebSocketServer({ ...socketOptions, noServer: true });

  const server = createServer({ maxHeaderSize: longestHead }, (request, response) => {
    answer(request, response).catch((error) => {
      console.error(`The host could not answer ${request.method} ${pathOf(request)}.`, error);
      if (response.headersSent) response.destroy();
      else sendMessage(response, 500, 'failed');
    });
  });
  server.on('upgrade', (request, socket, head) => {
    socket.on('error', () => {});
    answerUpgrade(request, socket, head).catch(() => refuseUpgrade(socket));
  });
  // It listens through the doors. Without this, it would wait for the rest of a request for ever.
  server.emit('listening');
  const callers = new Set<Socket>();

  const { port, servers: doors } = await listenLocally(openDoor, options.port);
  listening.resolve(port);

  return {
    port,
    invite: () => entrance.invite(),
    async close() {
      for (const each of [...doors, server]) each.close();
      await link.close();
      for (const caller of callers) caller.destroy();
    },
  };

  function openDoor(): Server {
    const door = createDoor({ allowHalfOpen: true, noDelay: true, pauseOnConnect: true }, meetCaller);
    door.maxConnections = mostConnections;
    return door;
  }

  /** Nothing that another user sends is read: he could fill the memory. */
  async function meetCaller(caller: Socket): Promise<void> {
    callers.add(caller);
    caller.on('error', () => {}).on('close', () => callers.delete(caller));
    if (await isFromOtherUser(caller).catch(() => true)) {
      caller.end(answerToOtherUser);
      setTimeout(() => caller.resetAndDestroy(), callers.size < manyCallers ? timeForOtherUser : 0).unref();
    } else if (!caller.destroyed) {
      server.emit('connection', caller);
      caller.resume();
    }
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const own = readOwnAddress(request);
    const url = own && URL.parse(request.url ?? '', own.origin);
    if (url?.pathname.startsWith(hostAddress.frame) && !['localhost', hiddenName].includes(url.hostname))
      return sendFramePage(url.host, (await pageFiles.contents).get(hostAddress.editor), response);
    // Browsers show even an error there in the process of our own page, which a stranger's page could so keep busy.
    if (isForFrame(request)) return void response.writeHead(204, commonHeaders).end();
    if (!own || url?.origin !== own.origin) return sendMessage(response, 403, 'foreign');
    if (request.method !== 'GET' && request.method !== 'HEAD') return sendMessage(response, 405, 'missing');
    if (url.pathname.startsWith(hostAddress.signInReturn)) return acceptReturn(url, request, response);
    if (url.hostname === '127.0.0.1' && url.pathname.startsWith(hostAddress.signIn))
      return beginSignIn(url, request, response);
    const { origin = own.origin } = request.headers;
    if (origin !== own.origin) return sendMessage(response, 403, 'foreign');
    if (request.headers['service-worker']) return sendLastWorker(response);

    const isEntry = entries.includes(url.pathname) || url.pathname.startsWith(hostAddress.enter);
    if (isEntry) await entrance.answer(url, own, request, response);
    else if (url.pathname.startsWith(hostAddress.comeBack))
      await entrance.answerReturn(url, own, request, response);
    else if (url.pathname === hostAddress.login) entrance.turnAway(own, request, response);
    else if (url.pathname === hostAddress.file) await answerFile(url, own, request, response);
    else if (!(await pageFiles.send(url.pathname, request, response))) sendMessage(response, 404, 'missing');
  }

  async function answerUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    const own = readOwnAddress(request);
    const url = own && URL.parse(request.url ?? '', own.origin);
    if (!own || url?.pathname !== hostAddress.link || request.headers.origin !== own.origin)
      return refuseUpgrade(socket);
    const { nonce: pageNonce = '', run = '', browser, build } = Object.fromEntries(url.searchParams);
    const { key, pageSecret } = await login.of(browser ?? '', own);
    const isCurrent = await entrance.isCurrent(build);
    sockets.handleUpgrade(request, socket, head, (opened) => {
      // Pages of older versions name no browser, and can't prove themselves any more.
      if (browser === undefined) return opened.close(closeCode.outdatedPage);
      const mark = { run, secret: pageSecret };
      meetPage(opened, socket, { key, mark, pageNonce, run: entrance.run }, () => {
        if (!isCurrent) return opened.close(closeCode.outdatedPage);
        entrance.endInvitation();
        // Account services know the way back by the number.
        core.signInBrowser.leadBackTo(`http://127.0.0.1:${own.port}`);
        link.accept(opened);
      });
    });
  }

  /** A worker that another program has left there would read what the service sends back. */
  function beginSignIn({ pathname }: URL, request: IncomingMessage, response: ServerResponse): void {
    const awaited = pageRequests.get().find(({ id }) => pathname === hostAddress.signIn + id);
    if (!awaited) sendMessage(response, 403, 'strayReturn', { language: i18n.language });
    else if (!isForPage(request)) sendMessage(response, 403, 'intercepted');
    else {
      const { href: location } = new URL(awaited.url);
      const headers = { ...commonHeaders, ...clearing(request), 'cache-control': 'no-store', location };
      response.writeHead(303, headers).end();
    }
  }

  function acceptReturn(url: URL, request: IncomingMessage, response: ServerResponse): void {
    const isAwaited = request.method === 'GET' && core.signInBrowser.takeReturn(url);
    if (!isAwaited) sendMessage(response, 403, 'strayReturn', { language: i18n.language });
    // The browser would keep this address, and what it holds, among the places it has visited and in its cache.
    else if (url.searchParams.has('token'))
      response.writeHead(204, { ...commonHeaders, 'cache-control': 'no-store' }).end();
    else sendMessage(response, 200, 'signedIn', { language: i18n.language });
  }

  async function answerFile(
    url: URL,
    own: OwnAddress,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    const browser = url.searchParams.get('browser') ?? '';
    const { key, pageSecret } = await login.of(browser, own);
    if (!isSignedFile(url, key, { run: entrance.run, secret: pageSecret }))
      return sendMessage(response, 403, 'foreign');
    const path = await core.locateFile(url.searchParams.get('uri') ?? '').catch(() => null);
    if (!path || !(await sendAppFile(path, request, response))) sendMessage(response, 404, 'missing');
  }

  function showTerminal(response: ServerResponse): void {
    core.openLink({ route: 'active-terminal' });
    if (link.hasPage()) sendMessage(response, 200, 'shownElsewhere');
    else response.writeHead(303, { location: '/' }).end();
  }
}

/**
 * Browsers show us the cookies of all ports. A page behind a port forward can set as many as they keep: 180 of 4 kB. Refused
 * for them, the app could not be opened again.
 */
const longestHead = 1024 * 1024;

/**
 * Each takes a file of this process, of which the sessions need some. A browser has a dozen. Another user who opens as many
 * as a process usually may must not keep it out; where nobody tells who he is, his are read, too, and take memory.
 */
const mostConnections = tellsOwners ? 10_000 : 1000;

/** Long enough to read why. Then we reset the connection: else his end could keep its port, and this machine's browsers need one, too. */
const timeForOtherUser = 1000;

/** He opens them faster than that: kept for a moment each, they would leave no room for this user's. */
const manyCallers = 1000;

const answerToOtherUser = `HTTP/1.1 403 Forbidden\r
Content-Type: text/plain\r
Connection: close\r
\r
Another user of this machine has started this Velmora. A tunnel to it has to log in as that user. Without a tunnel, start \
your own, as the user whose browser this is.
`;

/** Its beginning: one-time codes follow. */
const pathOf = (request: IncomingMessage): string => /^\/[^/?]*/.exec(request.url ?? '')?.[0] ?? '';

function sendLastWorker(response: ServerResponse): void {
  response.writeHead(200, {
    ...commonHeaders,
    'content-type': 'text/javascript',
    'cache-control': 'no-store',
  });
  response.end(lastWorker);
}

function refuseUpgrade(socket: Duplex): void {
  // The other side could leave its own half open for ever.
  socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n', () =>
    socket.destroy(),
  );
}
