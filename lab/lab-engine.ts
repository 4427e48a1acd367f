// For tests: connects to the lab's servers and remembers what the engine reports.

import { fileURLToPath } from 'node:url';
import type { PasswordLogin, SessionMarks, SSHHostConnection } from '#contract/ssh/connection.ts';
import type { SessionEvents } from '#contract/ssh/session.ts';
import { createVelmoraSSH, type VelmoraSSHEngine } from '#modules/velmora-ssh/velmora-ssh.ts';
import { patience } from './patience.ts';

export type HostConfig = SSHHostConnection & SessionMarks;

const password: PasswordLogin = {
  authMethod: 'password',
  password: 'pw-1',
  privateKey: null,
  passphrase: null,
};

export const noProxy = {
  proxyType: null,
  proxyAddress: null,
  proxyPort: 0,
  proxyUsername: null,
  proxyPassword: null,
} as const;

/** The login of the lab's user. Without a known key, `connect` reports the server's. */
export function labHost(port: number | string, changes: Partial<HostConfig> = {}): HostConfig {
  const defaults = {
    protocol: 'ssh',
    hostId: `host-${port}`,
    host: '127.0.0.1',
    port: Number(port),
    username: 'tester',
    knownHostPublicKey: null,
    timeoutSec: 60,
    sshKeepAlive: false,
    otpEnabled: false,
    otpSecret: null,
    otpPrompt: null,
    encoding: 'utf-8',
    backspaceMode: 'default',
    restrictedShell: false,
    cols: 92,
    rows: 28,
    notificationLabel: 'lab',
    notificationPurpose: 'terminal',
    connectionRequestId: 'session:1',
    ...noProxy,
    ...password,
  };
  return { ...defaults, ...changes } as HostConfig;
}

export interface LabEngine {
  engine: VelmoraSSHEngine;
  /** Every event, in order. */
  events: {
    [Name in keyof SessionEvents]: { name: Name; event: SessionEvents[Name] };
  }[keyof SessionEvents][];
  /** The host key of the server on this port, accepted like a user would. */
  hostKey(port: number | string): Promise<string>;
  /** Accepts the host key, connects and gives the session's id; rejects with the error's code. */
  open(port: number | string, changes?: Partial<HostConfig>): Promise<string>;
  output(sessionId: string): string;
  /** Waits until the output holds this. */
  shows(sessionId: string, text: RegExp): Promise<void>;
  closed(sessionId: string): Promise<SessionEvents['onClose']>;
}

/** Gives the host key of the server on a port, accepted like a user would. */
export function keysOfServers({ connect }: Pick<VelmoraSSHEngine, 'connect'>): LabEngine['hostKey'] {
  const keys = new Map<string, string>();
  return async (port) => {
    const name = String(port);
    const known = keys.get(name);
    if (known) return known;
    const result = await connect(labHost(port));
    if (result.ok || result.error.code !== 'ssh_host_key_unknown')
      throw new Error('The server showed no key.');
    keys.set(name, result.error.details.publicKey);
    return result.error.details.publicKey;
  };
}

export function createLabEngine({ acknowledge = true, folder = '/nonexistent' } = {}): LabEngine {
  const engine = createVelmoraSSH({
    folder,
    locate: async (uri) => fileURLToPath(uri),
  });
  const events: LabEngine['events'] = [];
  const outputs = new Map<string, string>();
  const watchers = new Set<() => void>();

  for (const name of ['onData', 'onClose', 'onLatency', 'onChallenge'] as const) {
    engine.listen(name, (event) => {
      events.push({ name, event } as LabEngine['events'][number]);
      if (name === 'onData') {
        const { sessionId, data } = event as SessionEvents['onData'];
        outputs.set(sessionId, (outputs.get(sessionId) ?? '') + data);
        if (acknowledge) engine.acknowledgeOutput(sessionId, data.length);
      }
      for (const watcher of watchers) watcher();
    });
  }

  /** Resolves with the first value that isn't undefined, looking again at every event. */
  function seen<Value>(look: () => Value | undefined, otherwise: () => string): Promise<Value> {
    const { promise, resolve, reject } = Promise.withResolvers<Value>();
    const check = () => {
      const value = look();
      if (value !== undefined) resolve(value);
    };
    const timer = setTimeout(() => reject(new Error(otherwise())), patience());
    watchers.add(check);
    check();
    return promise.finally(() => {
      clearTimeout(timer);
      watchers.delete(check);
    });
  }

  const lab: LabEngine = {
    engine,
    events,
    output: (sessionId) => outputs.get(sessionId) ?? '',
    hostKey: keysOfServers(engine),
    async open(port, changes) {
      const result = await engine.connect(
        labHost(port, { knownHostPublicKey: await lab.hostKey(port), ...changes }),
      );
      if (!result.ok) throw new Error(`${result.error.code}: ${result.error.message}`);
      return result.session.id;
    },
    async shows(sessionId, text) {
      await seen(
        () => (lab.output(sessionId).match(text) ? true : undefined),
        () => `No ${text} in: ${lab.output(sessionId).slice(-500)}`,
      );
    },
    closed: (sessionId) =>
      seen(
        () =>
          events.flatMap(({ name, event }) =>
            name === 'onClose' && event.sessionId === sessionId ? event : [],
          )[0],
        () => 'The session did not close.',
      ),
  };
  return lab;
}
