// What ssh2 2.0.0 has no public way for (monkey patches). The version is pinned; tests hold each of these,
// and the bench what only saves time.

import { createSecretKey } from 'node:crypto';
import { createRequire } from 'node:module';
import type { Duplex } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import type { Client, ClientChannel } from 'ssh2';
import { createFailure } from '#contract/failure.ts';
import { exchangeInGroup, type GroupExchange, mostBits } from './group-exchange.ts';
import type { Pace } from './pace.ts';

const require = createRequire(import.meta.url);

/** Says that the terminal speaks UTF-8 (RFC 8160), which the library doesn't know. */
const { TERMINAL_MODE } = require('ssh2/lib/protocol/constants.js');
TERMINAL_MODE.IUTF8 = 42;

/** The library makes room for all the questions that a server announces, which may be any number, before it reads one. */
const readMessage: ((
  protocol: Internals['_protocol'],
  message: Buffer,
) => void)[] = require('ssh2/lib/protocol/handlers.js');
const questions = 60;
const readQuestions = readMessage[questions];
readMessage[questions] = (protocol, message) => {
  let at = 1;
  // The name, the instruction and the language come first.
  if (protocol._authsQueue[0] === 'keyboard-interactive')
    for (let text = 0; text < 3; text++) at += 4 + message.readUInt32BE(at);
  if (at > 1 && message.readUInt32BE(at) > message.length)
    throw createFailure('The server announces more questions than it asks.', { code: 'server_misbehaves' });
  readQuestions?.(protocol, message);
};

/**
 * The library closes a channel only once the server has taken all that was written. One that reads no more, as a command
 * that has ended, would keep it for ever.
 */
const { Channel } = require('ssh2/lib/Channel.js');
const { close } = Channel.prototype;
Channel.prototype.close = function closeNow() {
  this._chunk = undefined;
  this._chunkErr = undefined;
  close.call(this);
};

interface Internals {
  _protocol: {
    session(channel: number, window: number, packetSize: number): void;
    channelWindowAdjust(channel: number, bytes: number): void;
    channelClose(channel: number): void;
    channelOpenFail(channel: number, reason: number, text: string): void;
    env(channel: number, name: string, value: string, wantsAnswer: boolean): void;
    ping(): void;
    signal(channel: number, name: string): void;
    requestSuccess(): void;
    /** Offers a key, or with a function as the last argument signs with it. */
    authPK(...login: unknown[]): void;
    /** What the server has yet to answer. */
    _authsQueue: string[];
    _cipher: object;
    _decipher: { _len: number };
    _kex: KeyExchange | undefined;
    _handlers: Record<string, (protocol: unknown, ...details: never[]) => void>;
  };
  /** One for each global request on its way, in order. */
  _callbacks: ((error: unknown) => void)[];
  _remoteVer: string | undefined;
  _sock: Duplex & { _writableState: { bufferedRequestCount: number } };
  /** A function while the channel opens. */
  _chanMgr: {
    _channels: Record<number, OpenChannel | Opening>;
    get(channel: number): OpenChannel | Opening | undefined;
    update(channel: number, opening: Opening): void;
    remove(channel: number): void;
  };
}

type Opening = ((error: Error | undefined, channel?: OpenChannel) => void) & { type?: string | undefined };

interface OpenChannel {
  close?(): void;
  destroy(): void;
  /** What the server may still send, and where. */
  incoming: { window: number };
  outgoing: { id: number; state: string };
}

interface KeyExchange {
  type: string;
  generateKeys(): void;
  _prime: Buffer | null;
  _generator: Buffer | null;
  _prefBits: number;
  _maxBits: number;
  _dh: (Pick<GroupExchange, 'computeSecret'> & { getPrime(): Buffer; getGenerator(): Buffer }) | undefined;
  _public: Buffer;
}

const inside = (client: Client) => client as unknown as Internals;

export const serverVersion = (client: Client) => inside(client)._remoteVer ?? '';

/** How many packets wait to be sent. Each takes hundreds of bytes here, however short it is. */
export const waitingPackets = (client: Client) => inside(client)._sock._writableState.bufferedRequestCount;

/** Hears of all that arrives from the server. */
export const onReceived = (client: Client, listener: () => void) => inside(client)._sock.on('data', listener);

/** Resolves when the server has answered, with whatever answer. */
export function ping(client: Client): Promise<void> {
  return new Promise((resolve) => {
    inside(client)._callbacks.push(() => resolve());
    inside(client)._protocol.ping();
  });
}

/** The server has opened a channel, but lets nothing of this kind run there. */
export class RefusedRequest extends Error {}

interface SessionOptions {
  window?: number;
  /**
   * Variables, which go ahead of all else. The library would give the channel up when a server refuses one, as most do.
   */
  env?: Record<string, string>;
  /** Called before anything arrives there. */
  prepare?(channel: ClientChannel): void;
}

/** Opens a channel on which something shall run. `open` must ask for it at once. */
export function openSession(
  client: Client,
  open: (done: (error: Error | undefined, channel: ClientChannel) => void) => void,
  { window, env = {}, prepare = () => {} }: SessionOptions = {},
): Promise<ClientChannel> {
  const { _protocol: protocol, _chanMgr: channels } = inside(client);
  const { promise, resolve, reject } = Promise.withResolvers<ClientChannel>();
  const { session } = protocol;
  let id = 0;
  protocol.session = (channel, usualWindow, packetSize) => {
    id = channel;
    const opening = channels.get(channel) as Opening;
    const sendVariables: Opening = (error, opened) => {
      for (const [name, value] of Object.entries(opened ? env : {}))
        protocol.env((opened as OpenChannel).outgoing.id, name, value, false);
      opening(error, opened);
    };
    channels.update(channel, Object.assign(sendVariables, { type: opening.type }));
    session.call(protocol, channel, window ?? usualWindow, packetSize);
  };
  try {
    open((error, channel) => {
      if (!error) {
        prepare(channel);
        return resolve(channel);
      }
      // A server that refuses what shall run keeps the channel, and so does the library.
      const refused = channels.get(id);
      if (!refused || !('close' in refused)) return reject(error);
      refused.close?.();
      reject(new RefusedRequest(error.message));
    });
  } finally {
    protocol.session = session;
  }
  return promise;
}

/**
 * Opens a channel on which the server may send `size` bytes ahead instead of 2 MB. The returned function grants more;
 * without it the server stops.
 */
export async function openWithWindow(
  client: Client,
  size: number,
  open: Parameters<typeof openSession>[1],
  env: Record<string, string> = {},
): Promise<{ channel: ClientChannel; grant(bytes: number): void }> {
  const { _protocol: protocol } = inside(client);
  const window = { size, left: size };
  const prepare = (channel: ClientChannel) => {
    ownWindows.set(channel, window);
    // Always full to the library's eyes: it would otherwise grant by its own count.
    const { incoming } = channel as unknown as OpenChannel;
    Object.defineProperty(incoming, 'window', { get: () => libraryWindow, set() {} });
  };
  const channel = await openSession(client, open, { window: size, env, prepare });
  const { outgoing } = channel as unknown as OpenChannel;
  return {
    channel,
    grant(bytes) {
      window.left += bytes;
      // A server ends the connection over a word about a closed channel.
      if (outgoing.state === 'open' || outgoing.state === 'eof')
        protocol.channelWindowAdjust(outgoing.id, bytes);
    },
  };
}

const libraryWindow = 2 * 1024 * 1024;
/** Of channels that `openWithWindow` has opened. */
const ownWindows = new WeakMap<object, { size: number; left: number }>();

/** Smaller packets than any server asks for: a long input would take the time of all sessions. */
const leastPacketSize = 256;

/**
 * Refuses channels that take no data, at which the library would write for ever, and ends a connection on which a
 * server sends more than it was allowed, which would fill the memory. `onBreach` hears of that.
 */
export function guardChannels(client: Client, onBreach: (error: Error) => void): void {
  const { _protocol: protocol, _chanMgr: channels } = inside(client);
  const { _handlers: handlers } = protocol;
  const { CHANNEL_OPEN_CONFIRMATION: confirm, CHANNEL_OPEN: open } = handlers as Record<string, Handler>;
  // The library's own throws at a number that no channel can have, which would end the connection.
  channels.get = (channel) => channels._channels[channel];

  handlers.CHANNEL_OPEN_CONFIRMATION = (_: unknown, channel: Confirmation) => {
    const opening = channels.get(channel.recipient);
    if (channel.packetSize >= leastPacketSize || typeof opening !== 'function') return confirm?.(_, channel);
    channels.remove(channel.recipient);
    protocol.channelClose(channel.sender);
    opening(createFailure('The server opens a channel that takes no data.', { code: 'server_misbehaves' }));
  };
  handlers.CHANNEL_OPEN = (_: unknown, channel: Confirmation) => {
    if (channel.packetSize >= leastPacketSize) open?.(_, channel);
    else protocol.channelOpenFail(channel.sender, connectFailed, '');
  };

  for (const name of ['CHANNEL_DATA', 'CHANNEL_EXTENDED_DATA']) {
    const take = handlers[name] as Handler;
    handlers[name] = (_: unknown, recipient: number, data: Buffer, type: unknown) => {
      const channel = channels.get(recipient);
      if (!channel || !('incoming' in channel)) return take(_, recipient, data, type);
      if (isOverdrawn(channel, data.length))
        return onBreach(
          createFailure('The server sends more than it was allowed.', { code: 'server_misbehaves' }),
        );
      // The library drops what goes beyond the window, without a word.
      const excess = Math.max(0, data.length - channel.incoming.window);
      channel.incoming.window += excess;
      take(_, recipient, data, type);
      channel.incoming.window -= excess;
    };
  }
  containListeners(client);
}

/**
 * Whoever listens to a channel is called while the library reads the connection, which it gives up when one of them
 * throws. So that ends the channel alone.
 */
function containListeners(client: Client): void {
  const { _protocol: protocol, _chanMgr: channels } = inside(client);
  for (const [name, handle] of Object.entries(protocol._handlers as Record<string, Handler>)) {
    if (!name.startsWith('CHANNEL_')) continue;
    protocol._handlers[name] = (_: unknown, ...details: unknown[]) => {
      try {
        handle(_, ...details);
      } catch (error) {
        console.error('A listener of a channel has failed.', error);
        const [about] = details as [number | Partial<Confirmation>];
        const channel = channels.get(typeof about === 'number' ? about : (about.recipient ?? -1));
        if (channel && 'destroy' in channel) channel.destroy();
      }
    };
  }
}

type Handler = (protocol: unknown, ...details: unknown[]) => void;
type Confirmation = { recipient: number; sender: number; packetSize: number };
const connectFailed = 2;

/** A tenth too much is let pass, as OpenSSH does: some servers count wrong. */
function isOverdrawn(channel: OpenChannel, bytes: number): boolean {
  const own = ownWindows.get(channel);
  if (!own) return channel.incoming.window - bytes < -libraryWindow / 10;
  own.left -= bytes;
  return own.left < -own.size / 10;
}

/** See `exchangeInGroup`. */
export function exchangeQuickly(client: Client): void {
  const { _protocol: protocol } = inside(client);
  let exchange = protocol._kex;
  Object.defineProperty(protocol, '_kex', {
    get: () => exchange,
    set(next: KeyExchange | undefined) {
      exchange = next;
      if (next?.type !== 'groupex') return;
      next._prefBits = mostBits;
      next._maxBits = mostBits;
      next.generateKeys = () => {
        const { _prime: prime, _generator: generator } = next;
        if (next._dh || !prime || !generator) return;
        const { publicKey, computeSecret } = exchangeInGroup(prime, generator);
        next._dh = { computeSecret, getPrime: () => prime, getGenerator: () => generator };
        next._public = publicKey;
      };
    },
  });
}

/**
 * The library hands all that a channel is given to the system at once, where it would wait ahead of every keystroke.
 * From now on what is written there goes out at this pace.
 */
export function paceInput(client: Client, channel: Duplex, pace: Pace): void {
  const { _write: write } = channel;
  channel._write = async (data: Buffer, encoding, done) => {
    const leave = await pace.enter(data.length);
    write.call(channel, data, encoding, done);
    // Servers answer in order: all before it has arrived.
    await Promise.race([ping(client), pause(longestAnswer, null, { ref: false })]);
    leave();
  };
}

/** Some servers never answer what they don't know. */
const longestAnswer = 10_000;

/** Ends what runs on a channel. The library sends no signal once all input has been sent. */
export function terminate(client: Client, channel: ClientChannel): void {
  const { outgoing } = channel as unknown as OpenChannel;
  if (outgoing.state === 'open' || outgoing.state === 'eof')
    inside(client)._protocol.signal(outgoing.id, 'TERM');
}

/**
 * Servers list all their host keys after the login. Nobody here needs them, and the library asks for a proof of each
 * list, which it keeps until the answer comes.
 */
export function ignoreFurtherHostKeys(client: Client): void {
  const { _handlers: handlers, requestSuccess } = inside(client)._protocol;
  const handle = handlers.GLOBAL_REQUEST as (
    protocol: unknown,
    name: string,
    reply: boolean,
    data: unknown,
  ) => void;
  handlers.GLOBAL_REQUEST = (protocol: unknown, name: string, reply: boolean, data: unknown) => {
    if (name !== 'hostkeys-00@openssh.com') handle(protocol, name, reply, data);
    else if (reply) requestSuccess.call(protocol);
  };
}

/** The library signs as often as a server accepts the key, which may be a thousand times in one go. */
export function signOnce(client: Client): void {
  const { _protocol: protocol } = inside(client);
  const { authPK, _handlers: handlers } = protocol;
  const accept = handlers.USERAUTH_PK_OK as Handler;
  let isOffered = false;
  protocol.authPK = (...login) => {
    isOffered = typeof login.at(-1) !== 'function';
    authPK.apply(protocol, login);
  };
  handlers.USERAUTH_PK_OK = (...accepted: [unknown]) => {
    if (isOffered) accept(...accepted);
  };
}

/** Text that a server sends instead of a question. The library answers it without a word to anybody. */
export function onNotice(client: Client, show: (notice: string) => void): void {
  const { _handlers: handlers } = inside(client)._protocol;
  const handle = handlers.USERAUTH_INFO_REQUEST as (...request: unknown[]) => void;
  handlers.USERAUTH_INFO_REQUEST = (
    protocol: unknown,
    name: string,
    instruction: string,
    prompts: unknown,
  ) => {
    const notice = [name, instruction].filter(Boolean).join('\n');
    if (notice && !(Array.isArray(prompts) && prompts.length)) show(notice);
    handle(protocol, name, instruction, prompts);
  };
}

/**
 * The library hands its keys to Node as bytes with every packet, and Node spends more time on that than on the
 * encryption. Call it at each "handshake": a rekey makes new keys.
 */
export function prepareKeys(client: Client): void {
  const { _cipher, _decipher } = inside(client)._protocol;
  for (const side of [_cipher, _decipher] as object[] as Record<string, unknown>[]) {
    for (const [name, value] of Object.entries(side)) {
      if (name.includes('Key') && Buffer.isBuffer(value)) side[name] = createSecretKey(value);
    }
  }
}

/** What OpenSSH itself takes, and what the library does. */
const [longestPacket, longestInLibrary] = [256 * 1024, 34_000];

/**
 * Where a program shows nothing of what is typed, OpenSSH answers with a packet as long as that, so that nobody on the way can
 * tell a password. A long text pasted there would end the connection. The library checks a length at the first look that it
 * takes: only that one sees less. Call it at each "handshake", too.
 */
export function allowLongPackets(client: Client): void {
  const { _decipher: decipher } = inside(client)._protocol;
  let length = decipher._len;
  let isChecked = false;
  Object.defineProperty(decipher, '_len', {
    get() {
      const isLong = !isChecked && length > longestInLibrary && length <= longestPacket;
      isChecked = true;
      return isLong ? longestInLibrary : length;
    },
    set(next: number) {
      length = next;
      isChecked = false;
    },
  });
}
