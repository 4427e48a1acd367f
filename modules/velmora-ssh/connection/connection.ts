import type { Client, ClientChannel } from 'ssh2';
import { type FailurePlace, failureWords, namedFailure } from '#contract/failure.ts';
import type { SSHServer } from '#contract/ssh/connection.ts';
import type { Attempt } from './attempt.ts';
import { type ChannelSlots, createChannelSlots, isRefusedChannel } from './channel-slots.ts';
import { hopFailure, hungUp, type Loss, lossBy } from './connect-failure.ts';
import { keepAlive } from './keep-alive.ts';
import { openSSH } from './open-ssh.ts';
import type { Hop } from './reach.ts';
import { openSession, RefusedRequest, serverVersion } from './ssh2-internals.ts';

/** A login on a server, over any number of hops. Everything that a session does there runs through it. */
export interface Connection {
  /** For forwards and what else ssh2 offers. Commands and files go through channels opened below. */
  readonly client: Client;
  /** The app's id of the server. */
  readonly hostId: string;
  /** The name that the user knows the server by, else its address. */
  readonly label: string;
  /** Only a shell may be opened there: no commands, no files. */
  readonly isRestricted: boolean;
  /** How the server names its software, as in "OpenSSH_9.2p1". */
  readonly serverVersion: string;
  /** Runs a command on a channel of its own. Waits while the server has none to spare. */
  exec(command: string): Promise<ClientChannel>;
  /** Opens any other channel under the same limit. Who doesn't wait fails at once when there is none to spare. */
  openChannel(open: () => Promise<ClientChannel>, waits?: boolean): Promise<ClientChannel>;
  onShortage: ChannelSlots['onShortage'];
  holdChannel: ChannelSlots['hold'];
  /** Called at once when the connection breaks, with what went wrong. Not called after `close`. */
  onLost(listener: (loss: Loss) => void): void;
  /** Looks after the server, where it is configured, and reports how quickly it answers. */
  keepAlive(onLatency: (milliseconds: number) => void): void;
  close(): void;
}

/** Logs in to one server after the other; the last is the target. */
export async function openConnection(servers: SSHServer[], attempt: Attempt): Promise<Connection> {
  const hops = await openHops(servers.slice(0, -1), attempt);
  try {
    const client = await openSSH(servers.at(-1) as SSHServer, hops.at(-1) ?? null, attempt);
    return createConnection([...hops, { client }], servers);
  } catch (error) {
    closeAll(hops);
    throw error;
  }
}

/** The way to a server: each hop is reached through the one before. Ends all of them when one fails. */
export async function openHops(servers: SSHServer[], attempt: Attempt): Promise<Hop[]> {
  const hops: Hop[] = [];
  for (const server of servers) {
    const { hostId: id, name, host, port } = server;
    const place: FailurePlace = { kind: 'jumpHost', id, name: name || host };
    try {
      hops.push({ client: await openSSH(server, hops.at(-1) ?? null, attempt), place });
    } catch (error) {
      closeAll(hops);
      throw hopFailure(error, { host, port, place });
    }
  }
  return hops;
}

export function closeAll(hops: Hop[]): void {
  // The last one first: its farewell travels through the others.
  for (const { client } of hops.toReversed()) client.end();
  // A server that doesn't hang up in turn would keep its socket open.
  setTimeout(() => hops[0]?.client.destroy(), 1000).unref();
}

const silent: Loss = { message: 'The server no longer answers (ETIMEDOUT).' };

function createConnection(hops: Hop[], servers: SSHServer[]): Connection {
  const clients = hops.map((hop) => hop.client);
  const client = clients.at(-1) as Client;
  const target = servers.at(-1) as SSHServer;
  const restricted = 'restrictedShell' in target && target.restrictedShell === true;
  const slots = createChannelSlots();
  const listeners: ((loss: Loss) => void)[] = [];
  let open = true;
  let loss: Loss | null = null;
  let runsCommands = false;
  /** Of a server that runs no commands, as many for files alone. */
  let refusal: RefusedRequest | null = null;
  let stopKeepAlive = () => {};

  const lose = (reason: Loss) => {
    if (!open) return;
    open = false;
    loss = reason;
    stopKeepAlive();
    for (const listener of listeners) listener(reason);
    // A server that broke the rules would go on sending.
    for (const each of clients) each.destroy();
  };
  for (const each of clients) {
    each
      .on('error', (error) => lose(lossBy(error)))
      .on('end', () => lose(hungUp))
      .on('close', () => lose(hungUp));
  }

  async function openChannel(start: () => Promise<ClientChannel>, waits = true) {
    const attempt = (triesLeft: number): Promise<ClientChannel> =>
      slots
        .use(() => {
          if (!open) throw new Error(failureWords.notConnected);
          return start();
        }, waits)
        .catch((error) => {
          // Dropbear closes a new channel, too, when the program of another one ends at that moment. Nothing has begun then.
          const hasNotBegun = /^Unable to (exec|start subsystem)/.test(error.message);
          if (open && triesLeft && hasNotBegun && !(error instanceof RefusedRequest))
            return attempt(triesLeft - 1);
          throw error;
        });
    try {
      return await attempt(3);
    } catch (error) {
      if (loss) throw new Error(failureWords.connectionClosed);
      throw isRefusedChannel(error)
        ? namedFailure('no_further_channel', { theirWords: error.message })
        : error;
    }
  }

  return {
    client,
    hostId: target.hostId,
    label: 'notificationLabel' in target ? String(target.notificationLabel) : target.host,
    isRestricted: restricted,
    serverVersion: serverVersion(client),
    openChannel,
    onShortage: slots.onShortage,
    holdChannel: slots.hold,
    onLost(listener) {
      listeners.push(listener);
      if (loss) listener(loss);
    },
    keepAlive(onLatency) {
      // The last server that wants it: its answers prove that all hops before it live.
      const place = servers.findLastIndex(({ sshKeepAlive }) => sshKeepAlive);
      const watched = clients[place];
      if (!open || !watched) return;
      const report = watched === client ? onLatency : () => {};
      stopKeepAlive = keepAlive(watched, report, () => lose(silent));
    },
    async exec(command) {
      if (restricted) {
        throw new Error('Restricted shell sessions only support terminal input.');
      }
      if (refusal) throw refusal;
      try {
        const channel = await openChannel(() => openSession(client, (done) => client.exec(command, done)));
        runsCommands = true;
        return channel;
      } catch (error) {
        // One that has run others is only short of something.
        if (error instanceof RefusedRequest && !runsCommands) refusal = error;
        throw error;
      }
    },
    close() {
      open = false;
      stopKeepAlive();
      closeAll(hops);
    },
  };
}
