// What ssh2 1.17.0 has no public way for. The version is pinned; tests hold each of these.

import { createSecretKey } from 'node:crypto';
import type { Duplex } from 'node:stream';
import type { Client, ClientChannel } from 'ssh2';

interface Internals {
  _protocol: {
    session(channel: number, window: number, packetSize: number): void;
    channelWindowAdjust(channel: number, bytes: number): void;
    ping(): void;
    signal(channel: number, name: string): void;
    requestSuccess(): void;
    _cipher: object;
    _decipher: object;
    _handlers: Record<string, (protocol: unknown, ...details: never[]) => void>;
  };
  /** One for each global request on its way, in order. */
  _callbacks: ((error: unknown) => void)[];
  _remoteVer: string | undefined;
  _sock: Duplex;
  _chanMgr: { get(channel: number): { close?(): void } | undefined };
}

const inside = (client: Client) => client as unknown as Internals;

export const serverVersion = (client: Client) => inside(client)._remoteVer ?? '';

/** Sends what follows in this turn in one go. By itself, the library asks the system for each packet. */
export function sendTogether(client: Client): void {
  const { _sock: stream } = inside(client);
  stream.cork();
  process.nextTick(() => stream.uncork());
}

/** Resolves when the server has answered, with whatever answer. */
export function ping(client: Client): Promise<void> {
  return new Promise((resolve) => {
    inside(client)._callbacks.push(() => resolve());
    inside(client)._protocol.ping();
  });
}

/**
 * Opens a channel on which the server may send `size` bytes ahead instead of 2 MB. `open` must ask for it at once.
 * The returned function grants more; without it the server stops.
 */
export async function openWithWindow(
  client: Client,
  size: number,
  open: (done: (error: Error | undefined, channel: ClientChannel) => void) => void,
): Promise<{ channel: ClientChannel; grant(bytes: number): void }> {
  const protocol = inside(client)._protocol;
  const { promise, resolve, reject } = Promise.withResolvers<ClientChannel>();
  const { session } = protocol;
  let id = 0;
  protocol.session = (channel, _window, packetSize) => {
    id = channel;
    session.call(protocol, channel, size, packetSize);
  };
  try {
    open((error, channel) => {
      if (error) {
        // A server that refuses the shell keeps the channel, and so does the library.
        inside(client)._chanMgr.get(id)?.close?.();
        return reject(error);
      }
      // Always full to the library's eyes: it would otherwise grant by its own count.
      const { incoming } = channel as unknown as { incoming: { window: number } };
      Object.defineProperty(incoming, 'window', { get: () => 2 * 1024 * 1024, set() {} });
      resolve(channel);
    });
  } finally {
    protocol.session = session;
  }
  const channel = await promise;
  const { outgoing } = channel as unknown as { outgoing: { id: number; state: string } };
  return {
    channel,
    grant(bytes) {
      // A server ends the connection over a word about a closed channel.
      if (outgoing.state === 'open' || outgoing.state === 'eof')
        protocol.channelWindowAdjust(outgoing.id, bytes);
    },
  };
}

/** Ends what runs on a channel. The library sends no signal once all input has been sent. */
export function terminate(client: Client, channel: ClientChannel): void {
  const { outgoing } = channel as unknown as { outgoing: { id: number; state: string } };
  if (outgoing.state === 'open' || outgoing.state === 'eof')
    inside(client)._protocol.signal(outgoing.id, 'TERM');
}

/**
 * Servers list all their host keys after the login. The library checks each of them and ends the connection over
 * a kind that it doesn't know.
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
  for (const side of [_cipher, _decipher] as Record<string, unknown>[]) {
    for (const [name, value] of Object.entries(side)) {
      if (name.includes('Key') && Buffer.isBuffer(value)) side[name] = createSecretKey(value);
    }
  }
}
