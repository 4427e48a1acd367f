import type { WebSocket } from 'ws';
import { awayLimit, closeCode, type Hello, type Welcome } from '#contract/link.ts';
import type { DeepLink } from '#contract/platform/web.ts';
import type { HostCore } from './host-core.ts';
import { LinkPage, pingEvery } from './link-page.ts';

export interface LinkServer {
  /** Takes over a socket whose upgrade request has been checked. */
  accept(socket: WebSocket): void;
  /** Whether a page is connected right now. */
  hasPage(): boolean;
  close(): Promise<void>;
}

/**
 * How its sockets are opened. What is long travels packed, each piece by itself: so nobody who watches a tunnel can guess at
 * a secret by how well it packs beside a text of his own.
 */
export const socketOptions = {
  maxPayload: 131_072,
  perMessageDeflate: {
    serverNoContextTakeover: true,
    clientNoContextTakeover: true,
    threshold: 1024,
    zlibDeflateOptions: { level: 3 },
  },
};

const helloPatience = 10_000;
/** In bytes. A page that has left more than this unread is given up. */
const unreadLimit = 67_108_864;

/** `ready`: from then on the host has what a page shows first. */
export function createLinkServer(core: HostCore, ready: Promise<void> = Promise.resolve()): LinkServer {
  let page: LinkPage | null = null;
  /** Runs until a page comes. */
  let waiting: NodeJS.Timeout | undefined;
  /** A link that opens the app comes before its page, and waits for it. */
  let unseenLink: DeepLink | null = null;
  const sockets = new Set<WebSocket>();

  // One after another: the end of an old page must not reach the new one.
  let turn = ready;
  const inTurn = (work: () => Promise<void>): void => {
    turn = turn.then(work).catch((error) => console.error('The link to the page failed.', error));
  };

  const stopListening = core.listen('browser', 'onDeepLink', (link) => {
    if (page?.socket) page.sendEvent('browser', 'onDeepLink', link);
    else unseenLink = link;
  });
  const tending = setInterval(tend, pingEvery).unref();
  // Sessions may go on from before this host.
  waitForPage();

  return {
    accept(socket) {
      sockets.add(socket);
      const timer = setTimeout(() => socket.terminate(), helloPatience);
      socket.once('message', (data) => {
        clearTimeout(timer);
        const hello = readHello(String(data));
        if (!hello) return socket.terminate();
        inTurn(() =>
          greet(socket, hello).catch((error) => {
            socket.terminate();
            throw error;
          }),
        );
      });
      socket.on('close', () => {
        clearTimeout(timer);
        sockets.delete(socket);
        if (page?.socket !== socket) return;
        leave(page);
        core.linkChanged(false);
      });
      // A close follows every error.
      socket.on('error', () => {});
    },
    hasPage: () => page?.socket != null,
    async close() {
      clearInterval(tending);
      clearTimeout(waiting);
      stopListening();
      page?.end();
      page = null;
      for (const socket of sockets) socket.terminate();
      await turn;
    },
  };

  async function greet(socket: WebSocket, hello: Hello): Promise<void> {
    const isKnown = page?.id === hello.page;
    if (hello.resumes && !isKnown && page) return socket.close(closeCode.takenOver);

    const former = page?.socket;
    if (page && former) {
      leave(page);
      // Unless it is the same page, which no longer listens there.
      former.close(closeCode.takenOver);
      core.linkChanged(false);
    }
    if (!isKnown) await giveUp();
    if (socket.readyState !== socket.OPEN) return;

    clearTimeout(waiting);
    page ??= new LinkPage(hello.page, core);
    welcome(socket, isKnown, page.flow.received);
    page.attach(socket, hello.received);
    core.linkChanged(true);
    if (unseenLink) page.sendEvent('browser', 'onDeepLink', unseenLink);
    unseenLink = null;
  }

  function welcome(socket: WebSocket, resumed: boolean, received: number): void {
    const message: Welcome = { type: 'welcome', resumed, received };
    socket.send(JSON.stringify(message));
  }

  /** The page is away. It may come back, and its sessions wait for any page. */
  function leave(left: LinkPage): void {
    left.detach();
    waitForPage();
  }

  function waitForPage(): void {
    clearTimeout(waiting);
    waiting = setTimeout(() => inTurn(stopWaiting), awayLimit).unref();
  }

  async function stopWaiting(): Promise<void> {
    if (page?.socket) return;
    // What is left then goes in its time, too.
    waitForPage();
    await giveUp();
    await core.endSessions();
  }

  async function giveUp(): Promise<void> {
    if (!page) return;
    page.end();
    page = null;
    await core.pageGone();
  }

  function tend(): void {
    if (!page) return;
    if (page.flow.waitingSize > unreadLimit) {
      const { socket } = page;
      leave(page);
      socket?.terminate();
      inTurn(giveUp);
    } else page.ping();
  }
}

function readHello(text: string): Hello | null {
  try {
    const message = JSON.parse(text);
    return message.type === 'hello' ? message : null;
  } catch {
    return null;
  }
}
