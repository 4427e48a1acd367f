import { closeCode, type Hello, type Welcome } from '#contract/link.ts';
import type { Observed } from '#contract/listen.ts';
import type { HostConnection } from '#platform/host-connection.ts';
import { createObserved } from '#platform/observed.ts';
import { orderPatience } from '#platform/order.ts';
import { RemoteHost } from './remote-host.ts';

export type LinkState =
  | 'connected'
  /** The host should have answered by now. It still may. */
  | 'silent'
  /** Calls and keystrokes wait and arrive later. */
  | 'reconnecting'
  /** For so long that what was ordered then has lapsed. All else still waits. */
  | 'away'
  /** Another page is the app now, with all sessions, until this one takes over again. */
  | 'taken-over'
  /** For good: the host has been updated, and the page must load again. */
  | 'ended';

export interface LinkedHost extends HostConnection {
  state: Observed<LinkState>;
  /** How many orders this page could not hand over in time. */
  lapsedOrders: Observed<number>;
  /** The page came back into view, or the network did: tries at once, or sees whether its socket has outlived that. */
  reconnectNow(): void;
  /** From the page that has done so before. This one goes on with all that it shows. */
  takeOver(): void;
  /** For good. The sessions wait for another page. */
  close(): void;
}

export interface HostDoor {
  /** Read anew for every socket. */
  readonly url: string;
  /**
   * Goes ahead of the greeting. "stranger": another program answers there, or a host that doesn't know us. "outdated": the
   * page must load again.
   */
  enter?(socket: WebSocket): Promise<'in' | 'stranger' | 'outdated'>;
}

/** Rejects with "outdated_page", "unknown_host" or "host_unreachable". Later on the state tells what happens. */
export function connectToHost(door: HostDoor): Promise<LinkedHost> {
  return new Promise((resolve, reject) => {
    const link = new Link(door, resolve, reject);
    link.reconnectNow();
  });
}

/** Waits before each try; the last one repeats. */
const retryDelays = [0, 100, 250, 500, 1000, 2000, 5000];
/** The first connection gives up after as many tries: the page has just been loaded from this host. */
const firstTries = 5;
/** The host may let a background task end before it welcomes us, and takes no harm from another try. */
const welcomePatience = 15_000;
/**
 * The host confirms within a second. After so many checks without a word the user hears of it, or a new socket begins: well
 * before orders lapse. A host that had nothing to say for so many is asked for a sign of life.
 */
const silence = { checkEvery: 1000, noticed: 4, dead: 6, deadAfterReturn: 3, suspicious: 10 };

class Link implements LinkedHost {
  readonly state = createObserved<LinkState>('reconnecting');
  private readonly door: HostDoor;
  private page = crypto.randomUUID();
  /** The host knows `page`, as far as we know. */
  private isWelcomed = false;
  private readonly connected: (link: LinkedHost) => void;
  private readonly refused: (error: Error) => void;
  private readonly host = new RemoteHost(() => {
    this.hasBegun = true;
    this.connected(this);
  });
  /** The host has told all that a page must know. */
  private hasBegun = false;
  private socket: WebSocket | null = null;
  private isWelcomedHere = false;
  /** The other side of the socket has shown that it is our host. */
  private isProven = false;
  /** Since the last welcome. */
  private failedTries = 0;
  private retry: ReturnType<typeof setTimeout> | undefined;
  /** Over the socket, until it is dropped: first for its welcome, then for silence. */
  private watch: ReturnType<typeof setTimeout> | undefined;
  /** Runs from the first sign that the host is away. Like the counts below, it ends with any word from the host. */
  private patience: ReturnType<typeof setTimeout> | undefined;
  /** While the host has something to confirm. */
  private silentChecks = 0;
  private quietChecks = 0;
  /** In silent checks: fewer from when the page comes back. */
  private deadAfter = silence.dead;

  constructor(door: HostDoor, connected: (link: LinkedHost) => void, refused: (error: Error) => void) {
    this.door = door;
    this.connected = connected;
    this.refused = refused;
  }

  get facts() {
    return this.host.facts;
  }
  get states() {
    return this.host.states;
  }
  get lapsedOrders() {
    return this.host.lapsedOrders;
  }
  get call() {
    return this.host.call;
  }
  get listen() {
    return this.host.listen;
  }

  reconnectNow(): void {
    const state = this.state.get();
    if (state === 'connected') this.askAtOnce();
    else if (state !== 'taken-over' && state !== 'ended') this.connect();
  }

  private connect(): void {
    this.miss('reconnecting');
    clearTimeout(this.retry);
    this.drop();
    const socket = new WebSocket(this.door.url);
    this.socket = socket;
    this.isProven = false;
    this.isWelcomedHere = false;
    socket.binaryType = 'arraybuffer';
    this.watch = setTimeout(() => this.lost(), welcomePatience);
    socket.onopen = async () => {
      const place = (await this.door.enter?.(socket).catch(() => 'stranger')) ?? 'in';
      if (socket !== this.socket) return;
      if (place === 'stranger') return this.notOurs();
      if (place === 'outdated') return this.outdated();
      this.isProven = true;
      socket.onmessage = ({ data }: MessageEvent) => {
        if (socket === this.socket) this.receive(socket, data);
      };
      const hello: Hello = {
        type: 'hello',
        page: this.page,
        resumes: this.isWelcomed,
        received: this.host.flow.received,
      };
      socket.send(JSON.stringify(hello));
    };
    socket.onclose = ({ code }) => {
      if (socket === this.socket) this.closed(code);
    };
  }

  takeOver(): void {
    if (this.state.get() !== 'taken-over') return;
    this.page = crypto.randomUUID();
    this.isWelcomed = false;
    this.host.open();
    this.connect();
  }

  close(): void {
    this.finish('ended');
  }

  private receive(socket: WebSocket, data: string | ArrayBuffer): void {
    if (!this.isWelcomedHere) {
      this.welcome(socket, JSON.parse(data as string));
      return;
    }
    this.hear();
    try {
      this.host.flow.receive(typeof data === 'string' ? data : new Uint8Array(data));
    } catch {
      // Over a new socket the host repeats what is missing here.
      this.lost();
    }
  }

  private welcome(socket: WebSocket, welcome: Welcome): void {
    clearTimeout(this.watch);
    // It was restarted, or without us for days: what it was asked for is lost.
    if (this.isWelcomed && !welcome.resumed) this.host.loseCalls();
    this.isWelcomed = true;
    this.isWelcomedHere = true;
    this.failedTries = 0;
    this.watchSilence();
    this.host.flow.attach(socket, welcome.received);
    this.hear();
  }

  private hear(): void {
    this.silentChecks = 0;
    this.quietChecks = 0;
    this.deadAfter = silence.dead;
    clearTimeout(this.patience);
    this.patience = undefined;
    this.state.set('connected');
  }

  /** The host doesn't answer. */
  private miss(state: 'silent' | 'reconnecting'): void {
    this.patience ??= setTimeout(() => this.state.set('away'), orderPatience);
    if (this.state.get() !== 'away') this.state.set(state);
  }

  private watchSilence(): void {
    clearInterval(this.watch);
    this.watch = setInterval(() => this.checkSilence(), silence.checkEvery);
  }

  private checkSilence(): void {
    // Counted in checks, not by the clock: a page that slept has messages waiting behind this very call.
    if (this.host.flow.hasUnconfirmed) this.silentChecks += 1;
    // Who only reads has to hear of it, too.
    else if (++this.quietChecks === silence.suspicious) this.ask();
    if (this.silentChecks >= this.deadAfter) this.lost();
    else if (this.silentChecks >= silence.noticed) this.miss('silent');
  }

  /** A socket may die without a word while the page sleeps or changes its network. One that answers stays. */
  private askAtOnce(): void {
    // Several signs of a return may come at once.
    if (this.deadAfter === silence.deadAfterReturn) return;
    this.deadAfter = silence.deadAfterReturn;
    this.silentChecks = 0;
    this.watchSilence();
    this.ask();
  }

  /** It cancels nothing, but the host confirms it. */
  private ask(): void {
    this.host.flow.send({ type: 'cancel', call: 0 });
  }

  private closed(code: number): void {
    // Another program on the host's port would lead the user to a page of its own.
    if (!this.isProven) this.lost();
    else if (code === closeCode.takenOver) this.finish('taken-over');
    else if (code === closeCode.outdatedPage) this.outdated();
    else this.lost();
  }

  private outdated(): void {
    this.refuse('outdated_page', 'The host has been updated: this page must load again.');
    this.finish('ended');
  }

  /** What we have waits for our own host. */
  private notOurs(): void {
    if (this.hasBegun) this.lost();
    else {
      this.refuse('unknown_host', 'Another host answers, or one that has forgotten this browser.');
      this.finish('ended');
    }
  }

  private lost(): void {
    this.drop();
    this.miss('reconnecting');
    if (!this.hasBegun && this.failedTries === firstTries) {
      this.refuse('host_unreachable', 'The host does not answer.');
      this.finish('ended');
      return;
    }
    const delay = retryDelays[Math.min(this.failedTries, retryDelays.length - 1)];
    this.failedTries += 1;
    this.retry = setTimeout(() => this.connect(), delay);
  }

  private finish(state: 'taken-over' | 'ended'): void {
    if (this.state.get() === 'taken-over' || this.state.get() === 'ended') return;
    clearTimeout(this.retry);
    clearTimeout(this.patience);
    this.patience = undefined;
    this.drop();
    this.state.set(state);
    this.host.close();
  }

  private drop(): void {
    clearTimeout(this.watch);
    const socket = this.socket;
    this.socket = null;
    this.host.flow.detach();
    socket?.close();
  }

  private refuse(code: string, message: string): void {
    this.refused(Object.assign(new Error(message), { code }));
  }
}
