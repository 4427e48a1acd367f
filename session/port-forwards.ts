import type { PortForwardConfig, PortForwardRuntime } from '#contract/ssh/port-forwards.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { getHost } from '#core/hosts/host-store.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { createSignal } from '#core/signal.ts';
import { createObserved } from '#platform/observed.ts';
import { zorvaneAssetHostId } from './bastion/zorvane-asset-host.ts';
import type { ZorvaneAsset } from './bastion/zorvane-assets.ts';
import { getVelmoraNativeModule, listenToEngine } from './engine-client/engine.ts';
import { leadsToHost } from './leads-to-host.ts';
import { hasEnded, isDown, type ManagedSSHSession } from './managed-session.ts';
import { portForwardSessionCanBeReleased } from './port-forward-rules.ts';
import type { SSHSessionManager } from './session-manager.ts';
import type { SessionStore } from './session-store.ts';

/** A forward that runs, or is "starting" while its lost connection is being made anew. Its `sessionId` is the app's. */
export type ManagedPortForward = PortForwardRuntime & { ruleId?: string };

/** What the user wants to run, also while its connection is lost. */
interface WantedForward {
  sessionId: string;
  config: PortForwardConfig;
  ruleId: string | undefined;
  /** The newest start, and the connection that it belongs to. */
  connectionId?: string;
  started?: Promise<ManagedPortForward>;
  /** Once it has run. While its connection is lost, it is "starting". */
  runtime?: PortForwardRuntime;
}

/** Rules whose forwards don't run, though the user has not switched them off. */
export interface FailedRules {
  ruleIds: string[];
  /** The user's text. */
  reason: string;
}

/** In milliseconds, before each new try to listen. A server may hold the port of a lost connection for minutes. */
const retryDelays = [2000, 5000, 10_000, 30_000];

type SessionOperations = Pick<
  SSHSessionManager,
  'openHostSession' | 'openZorvaneSession' | 'retry' | 'destroy'
>;

/** Port forwards and the sessions that carry nothing else: those live as long as their forwards. */
export function createPortForwards(sessions: SessionStore, manager: SessionOperations) {
  const wanted = new Set<WantedForward>();
  /** Sessions that are waited for, to start a forward. */
  const held = new Set<{ sessionId: string }>();
  const list = createObserved<readonly ManagedPortForward[]>([]);
  const rulesFailed = createSignal<FailedRules>();

  sessions.follow(({ now, before }) => {
    const id = (now ?? before)?.id ?? '';
    if (now && now.nativeSessionId === before?.nativeSessionId) return;
    if (now?.nativeSessionId) void bringBack(id);
    else if (!now || hasEnded(now)) abandonPortForwards(id);
  });

  function publish(): void {
    const started = [...wanted].flatMap((forward) => managed(forward) ?? []);
    list.set(started.sort((one, other) => (one.forwardId < other.forwardId ? -1 : 1)));
  }

  const findWanted = (forwardId: string) =>
    [...wanted].find((forward) => forward.runtime?.forwardId === forwardId);

  listenToEngine('onPortForwardEvent', (runtime) => {
    const forward = findWanted(runtime.forwardId);
    if (!forward) return;
    // "stopped" without the user's doing: the connection is about to end, and may come back.
    forward.runtime = runtime.status === 'stopped' ? { ...runtime, status: 'starting' } : runtime;
    publish();
  });

  /** Once on each connection, however often it is asked for. */
  function startOn(connectionId: string, forward: WantedForward): Promise<ManagedPortForward> {
    if (!forward.started || forward.connectionId !== connectionId) {
      forward.connectionId = connectionId;
      forward.started = start(connectionId, forward);
    }
    return forward.started;
  }

  async function start(connectionId: string, forward: WantedForward): Promise<ManagedPortForward> {
    const runtime = await listenAgain(connectionId, forward);
    const { forwardId } = runtime;
    if (sessions.get(forward.sessionId)?.nativeSessionId !== connectionId) {
      letGo(forwardId);
      throw new Error('SSH session changed while starting port forwarding.');
    }
    if (!wanted.has(forward)) {
      // The user has switched it off while its connection came back.
      letGo(forwardId);
      return { ...runtime, status: 'stopped' };
    }
    if (forward.runtime) letGo(forward.runtime.forwardId);
    forward.runtime = runtime;
    publish();
    return managed(forward) as ManagedPortForward;
  }

  async function bringBack(sessionId: string): Promise<void> {
    const connectionId = sessions.get(sessionId)?.nativeSessionId;
    if (!connectionId) return;
    const lost = [...wanted].filter((forward) => forward.sessionId === sessionId && forward.runtime);
    await Promise.all(lost.map((forward) => startAgain(connectionId, forward)));
  }

  /** The user has switched it on, so it is tried until he switches it off or this connection is lost too. */
  async function startAgain(connectionId: string, forward: WantedForward): Promise<void> {
    const isStillWanted = () =>
      wanted.has(forward) && sessions.get(forward.sessionId)?.nativeSessionId === connectionId;
    for (let tries = 0; isStillWanted(); tries++) {
      try {
        await startOn(connectionId, forward);
        return;
      } catch (error) {
        const reason = translateError(error);
        console.warn('[PortForward] Failed to bring a forward back', reason);
        if (forward.connectionId === connectionId) delete forward.started;
        // Something else may have its port for good.
        if (tries === retryDelays.length && isStillWanted() && forward.ruleId)
          rulesFailed.emit({ ruleIds: [forward.ruleId], reason });
      }
      await new Promise((resolve) => setTimeout(resolve, retryDelays[tries] ?? retryDelays.at(-1)));
    }
  }

  /** For a lost connection that won't come back by itself. */
  function givePortForwardsUp(sessionId: string): void {
    const ruleIds = [...wanted].flatMap((forward) =>
      forward.sessionId === sessionId && forward.runtime && forward.ruleId ? [forward.ruleId] : [],
    );
    const reason = sessions.get(sessionId)?.error ?? i18n.t('errors:connection.disconnected');
    abandonPortForwards(sessionId);
    if (ruleIds.length > 0) rulesFailed.emit({ ruleIds, reason });
  }

  function abandonPortForwards(sessionId: string): void {
    if (forget((forward) => forward.sessionId === sessionId)) void releaseQuietly(sessionId);
  }

  function forget(matches: (forward: WantedForward) => boolean): boolean {
    const found = [...wanted].filter(matches);
    for (const forward of found) {
      wanted.delete(forward);
      if (forward.runtime) letGo(forward.runtime.forwardId);
    }
    if (found.length > 0) publish();
    return found.length > 0;
  }

  /** Ends the session when it was opened for forwards alone and nobody wants one any more. */
  async function releasePortForwardSessionIfIdle(sessionId: string): Promise<void> {
    const session = sessions.get(sessionId);
    if (!session || [...wanted, ...held].some((each) => each.sessionId === sessionId)) return;
    if (portForwardSessionCanBeReleased(session.purpose, list.get(), sessionId)) {
      await manager.destroy(sessionId);
    }
  }

  const releaseQuietly = (sessionId: string): Promise<void> =>
    releasePortForwardSessionIfIdle(sessionId).catch((error) =>
      console.warn('[PortForward] Failed to release idle session', translateError(error)),
    );

  function reuseOrOpen(isWanted: (session: ManagedSSHSession) => boolean, open: () => string): string {
    const [session] = sessions
      .list()
      .filter((each) => each.purpose === 'port-forward' && isWanted(each))
      .sort((one, other) => other.updatedAt - one.updatedAt);
    if (!session) return open();
    if (isDown(session)) void manager.retry(session.id, { followsHost: true });
    return session.id;
  }

  const options = { purpose: 'port-forward' } as const;

  return {
    /** The session for all forwards of a saved host. Gives its id at once. */
    async openPortForwardSession(hostId: string): Promise<string> {
      const host = await getHost(hostId);
      return reuseOrOpen(
        (session) => host !== null && leadsToHost(session, host),
        () => manager.openHostSession(hostId, options),
      );
    },

    openZorvanePortForwardSession: async (profileId: string, asset: ZorvaneAsset): Promise<string> =>
      reuseOrOpen(
        ({ hostId }) => hostId === zorvaneAssetHostId(profileId, asset.id),
        () => manager.openZorvaneSession(profileId, asset, options),
      ),

    /** Until the answer is called, the session stays though it has no forward yet. */
    holdPortForwardSession(sessionId: string): () => void {
      const hold = { sessionId };
      held.add(hold);
      return () => {
        held.delete(hold);
        void releaseQuietly(sessionId);
      };
    },

    /** Runs until it is stopped: after a lost connection it comes back with the next one. */
    async startPortForward(
      sessionId: string,
      config: PortForwardConfig,
      ruleId?: string,
    ): Promise<ManagedPortForward> {
      const connectionId = sessions.requireConnectedSSHSession(sessionId);
      // A forward that is just coming back would find its port taken by itself.
      const returning = [...wanted].find(
        (each) =>
          ruleId &&
          each.ruleId === ruleId &&
          each.sessionId === sessionId &&
          JSON.stringify(each.config) === JSON.stringify(config),
      );
      const forward = returning ?? { sessionId, config, ruleId };
      wanted.add(forward);
      try {
        return await startOn(connectionId, forward);
      } catch (error) {
        forget((each) => each === forward);
        throw error;
      }
    },

    /** For those that ran before this host has started: they come back with their sessions, which are taken up next. */
    takeUpLostForwards(forwards: readonly ManagedPortForward[]): void {
      for (const forward of forwards) {
        const { sessionId, ruleId } = forward;
        // The user has switched it off.
        if (sessions.hasHad(sessionId)) continue;
        wanted.add({ sessionId, ruleId, config: forward, runtime: { ...forward, status: 'starting' } });
      }
      publish();
    },

    /** Also ends the session that was opened for forwards alone, with its last one. */
    async stopPortForward(forwardId: string): Promise<void> {
      // Coming back with the next connection, it gets another id.
      const stopped = findWanted(forwardId);
      await getVelmoraNativeModule().stopPortForward(forwardId);
      if (!stopped) return;
      forget((forward) => forward === stopped);
      await releasePortForwardSessionIfIdle(stopped.sessionId);
    },

    releasePortForwardSessionIfIdle,
    givePortForwardsUp,

    subscribePortForwardStore: list.listen,
    subscribeFailedRules: rulesFailed.listen,
    /** In the order of their ids; the same list until something changes. */
    getPortForwardsSnapshot: list.get,
  };
}

function managed({ sessionId, ruleId, runtime }: WantedForward): ManagedPortForward | null {
  return runtime ? { ...runtime, sessionId, ...(ruleId && { ruleId }) } : null;
}

/** A lost one still holds its port. */
function letGo(forwardId: string): void {
  getVelmoraNativeModule()
    .stopPortForward(forwardId)
    .catch(() => {});
}

/** Where any port would do, the user knows the one that it had. */
async function listenAgain(
  connectionId: string,
  { config, runtime }: WantedForward,
): Promise<PortForwardRuntime> {
  if (runtime && config.listenPort === 0) {
    try {
      const { listenPort } = runtime;
      return await getVelmoraNativeModule().startPortForward(connectionId, { ...config, listenPort });
    } catch {
      // Someone else has it now.
    }
  }
  return getVelmoraNativeModule().startPortForward(connectionId, config);
}
