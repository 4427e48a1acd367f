import { randomUUID } from 'node:crypto';
import type { Duplex } from 'node:stream';
import { failureWords } from '#contract/failure.ts';
import { joinAddress } from '#contract/server-address.ts';
import type {
  PortForwardConfig,
  PortForwardRuntime,
  PortForwardStatus,
} from '#contract/ssh/port-forwards.ts';
import { connectError, lossBy } from '#modules/velmora-ssh/connection/connect-failure.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { unlessAborted } from '#modules/velmora-ssh/connection/deadline.ts';
import { type Listener, openListener } from './open-listener.ts';

/** One forward, from its start to its end. */
export interface Forward {
  readonly id: string;
  readonly sessionId: string;
  /** Rejects when it can't listen, or was stopped meanwhile. */
  open(connection: Connection): Promise<PortForwardRuntime>;
  /** Null until it listens. */
  describe(): PortForwardRuntime | null;
  /** Its connection was lost. It keeps its port for the next one, until it is stopped. */
  lose(): Promise<void>;
  /** Closes the port and every connection that came over it. */
  stop(): Promise<void>;
  /** Resolves when it was stopped or has failed to open. */
  readonly ended: Promise<void>;
}

/** Each report redraws screens. */
const timeBetweenReports = 250;

/** `report` hears when the number of connections changes, and of the end of a forward that was open. */
export function createForward(
  sessionId: string,
  config: PortForwardConfig,
  report: (runtime: PortForwardRuntime) => void,
): Forward {
  const id = randomUUID();
  const isRemote = config.mode === 'remote';
  const listenHost = config.listenHost || (isRemote ? '0.0.0.0' : '127.0.0.1');
  const ending = new AbortController();
  const ended = Promise.withResolvers<void>();
  const connections = new Set<Duplex>();
  let listener: Listener | null = null;
  let lost: Listener | null = null;
  let reporting: NodeJS.Timeout | undefined;
  let problem = '';

  function describeAs(status: PortForwardStatus, port: number): PortForwardRuntime {
    return {
      forwardId: id,
      sessionId,
      ...(config.mode === 'dynamic'
        ? { mode: config.mode, proxyProtocol: config.proxyProtocol, targetHost: '', targetPort: 0 }
        : {
            mode: config.mode,
            targetHost: config.targetHost ?? (isRemote ? '127.0.0.1' : ''),
            targetPort: config.targetPort,
          }),
      listenAddress: joinAddress(listenHost, port),
      listenHost: config.listenHost ?? listenHost,
      listenPort: port,
      status,
      ...(problem && { error: problem }),
      activeConnectionCount: connections.size,
    };
  }
  const describe = () => listener && describeAs('running', listener.port);

  function reportSoon() {
    if (ending.signal.aborted) return;
    reporting ??= setTimeout(() => {
      reporting = undefined;
      const runtime = describe();
      if (runtime) report(runtime);
    }, timeBetweenReports);
  }

  function connected(connection: Duplex) {
    connections.add(connection);
    reportSoon();
    connection.on('close', () => {
      connections.delete(connection);
      reportSoon();
    });
  }

  function answered(failure: unknown) {
    const answer = failure === null ? '' : problemOf(failure);
    // Whoever chooses the target hears by himself that it is out of reach.
    if (answer === problem || (config.mode === 'dynamic' && answer && answer !== 'prohibited')) return;
    problem = answer;
    reportSoon();
  }

  async function end(isLost: boolean) {
    ending.abort(new Error(failureWords.connectionClosed));
    clearTimeout(reporting);
    for (const connection of connections) connection.destroy();
    connections.clear();
    const open = listener;
    listener = null;
    if (isLost && open?.keep) {
      open.keep();
      lost = open;
    } else {
      await open?.close();
      ended.resolve();
    }
    if (open) report(describeAs('stopped', open.port));
  }

  return {
    id,
    sessionId,
    describe,
    ended: ended.promise,
    async open(connection) {
      const { signal } = ending;
      const opening = openListener(connection, { config, listenHost, signal, connected, answered });
      try {
        listener = await unlessAborted(signal, opening);
        return describeAs('running', listener.port);
      } catch (error) {
        opening.then((late) => late.close()).catch(() => {});
        ended.resolve();
        throw error;
      }
    },
    async lose() {
      if (!ending.signal.aborted) await end(true);
    },
    async stop() {
      if (!ending.signal.aborted) await end(false);
      await lost?.close();
      ended.resolve();
    },
  };
}

function problemOf(failure: unknown): string {
  const { code, message } = connectError(failure);
  if (code === 'ECONNREFUSED') return 'refused';
  return code === 'forwarding_refused' ? 'prohibited' : (lossBy(failure).details?.message ?? message);
}
