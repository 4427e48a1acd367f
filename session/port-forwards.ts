import type { PortForwardConfig, PortForwardRuntime } from '#contract/ssh/port-forwards.ts';
import { reportError } from '#core/errors/report-error.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { getHost } from '#core/hosts/host-store.host.ts';
import {
  subscribeCloudSyncDataApplied,
  subscribeLocalDataChanges,
} from '#core/local-data/local-change-events.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { PortForwardRule } from '#core/port-forwards/port-forward-records.ts';
import { getPortForward } from '#core/port-forwards/port-forward-store.host.ts';
import { parseZorvanePortForwardTarget } from '#core/port-forwards/zorvane-port-forward-target.ts';
import { createObserved } from '#platform/observed.ts';
import { zorvaneAssetHostId } from './bastion/zorvane-asset-host.ts';
import { resolveZorvaneSSHAsset } from './bastion/zorvane-assets.host.ts';
import { getVelmoraNativeModule, listenToEngine } from './engine-client/engine.ts';
import { wasOpenedFor } from './leads-to-host.ts';
import { hasEnded, isDown } from './managed-session.ts';
import { portForwardConfigFromRule, portForwardSessionCanBeReleased } from './port-forward-rules.ts';
import type { SessionDriver } from './session-manager.ts';
import type { SessionStore } from './session-store.ts';

/**
 * The forward of a rule, from the moment at which its user switches it on until he switches it off. One that has failed stays
 * until he has read why. Every change makes a new record.
 */
export interface ManagedPortForward {
  /** The rule's. */
  readonly id: string;
  /** The session that carries it. Null until that has been opened, and once the forward is off. */
  readonly sessionId: string | null;
  /** Null until the rule has been read. */
  readonly config: PortForwardConfig | null;
  /** Null until it has run. While its connection is lost, it is "starting". */
  readonly runtime: PortForwardRuntime | null;
  /** Where any port would do, the user knows the one that it had. */
  readonly lastPort: number;
  /** The user's text: why it is off, or isn't back yet. */
  readonly problem: string | null;
  /** When it went off by itself. Milliseconds since 1970. */
  readonly offSince: number | null;
  /** The user has read why. */
  readonly isTold: boolean;
}

type Forward = { -readonly [Field in keyof ManagedPortForward]: ManagedPortForward[Field] };

/** In milliseconds, before each new try to listen. A server may hold the port of a lost connection for minutes. */
const retryDelays = [2000, 5000, 10_000, 30_000];

type SessionOperations = Pick<SessionDriver, 'openHostSession' | 'openZorvaneSession' | 'retry' | 'destroy'>;

/** Port forwards and the sessions that carry nothing else: those live as long as their forwards. */
export function createPortForwards(sessions: SessionStore, manager: SessionOperations) {
  /** By rule. */
  const forwards = new Map<string, Forward>();
  /** The connection on which each was started last. */
  const startedOn = new WeakMap<Forward, string>();
  const list = createObserved<readonly ManagedPortForward[]>([]);

  const publish = () => list.set([...forwards.values()].map((forward) => ({ ...forward })));
  const isOn = (forward: Forward) => forwards.get(forward.id) === forward && forward.offSince === null;
  const carriedBy = (sessionId: string) =>
    [...forwards.values()].filter((forward) => forward.sessionId === sessionId);

  sessions.follow(({ now, before }) => {
    for (const forward of carriedBy((now ?? before)?.id ?? '')) {
      // Its user has closed the session.
      if (!now) void switchRuleOff(forward.id);
      else if (now.nativeSessionId) void start(forward);
      else if (hasEnded(now)) turnOff(forward, now.error);
      else if (now.status === 'failed') explain(forward, now.error);
    }
  });

  listenToEngine('onPortForwardEvent', (runtime) => {
    for (const forward of forwards.values()) {
      if (forward.runtime?.forwardId !== runtime.forwardId || !isOn(forward)) continue;
      // "stopped" without the user's doing: the connection is about to end, and may come back.
      forward.runtime = runtime.status === 'stopped' ? withoutConnection(runtime) : runtime;
      publish();
    }
  });

  /** Who deletes a host is told which forwards go with it. */
  async function endWithoutHost(): Promise<void> {
    for (const { id, sessionId } of [...forwards.values()]) {
      const session = sessions.get(sessionId ?? '');
      if (session && !session.zorvaneTarget && !(await getHost(session.hostId))) await switchRuleOff(id);
    }
  }
  for (const subscribe of [subscribeLocalDataChanges, subscribeCloudSyncDataApplied])
    subscribe(() => void endWithoutHost().catch(reportError));

  function explain(forward: Forward, problem: string | null): void {
    if (forward.problem === problem) return;
    forward.problem = problem;
    publish();
  }

  async function begin(forward: Forward): Promise<void> {
    forwards.set(forward.id, forward);
    publish();
    try {
      const rule = await getPortForward(forward.id);
      if (rule) await openSession(forward, rule);
      else await switchRuleOff(forward.id);
    } catch (error) {
      turnOff(forward, translateError(error));
    }
  }

  /** All forwards of a host share one. */
  async function openSession(forward: Forward, rule: PortForwardRule): Promise<void> {
    const target = parseZorvanePortForwardTarget(rule.hostId);
    const found = target && (await resolveZorvaneSSHAsset(target));
    const host = found ? null : await getHost(rule.hostId);
    if (!isOn(forward)) return;
    const [session] = sessions
      .list()
      .filter((each) => each.purpose === 'port-forward')
      .filter((each) =>
        found
          ? each.hostId === zorvaneAssetHostId(found.profileId, found.asset.id)
          : host && wasOpenedFor(each, host),
      );
    if (session && isDown(session)) void manager.retry(session.id);
    const options = { purpose: 'port-forward' } as const;
    const open = () =>
      found
        ? manager.openZorvaneSession(found.profileId, found.asset, options)
        : manager.openHostSession(rule.hostId, options);
    forward.config = portForwardConfigFromRule(rule);
    forward.sessionId = session?.id ?? open();
    publish();
    await start(forward);
  }

  /** Once on each connection. What has run before is tried until it does so again. */
  async function start(forward: Forward): Promise<void> {
    const connectionOf = () =>
      isOn(forward) ? sessions.get(forward.sessionId ?? '')?.nativeSessionId : undefined;
    const connectionId = connectionOf();
    const { config } = forward;
    if (!config || !connectionId || startedOn.get(forward) === connectionId) return;
    startedOn.set(forward, connectionId);
    for (let tries = 0; connectionOf() === connectionId; tries++) {
      try {
        const runtime = await listen(connectionId, config, forward.lastPort);
        // Switched off meanwhile, or on its way over the next connection.
        if (connectionOf() !== connectionId) return letGo(runtime);
        letGo(forward.runtime);
        Object.assign(forward, { runtime, lastPort: runtime.listenPort, problem: null });
        publish();
        return;
      } catch (error) {
        if (connectionOf() !== connectionId) return;
        const problem = translateError(error);
        if (!forward.runtime) return turnOff(forward, problem);
        // Something else may have its port for good.
        explain(forward, problem);
      }
      await new Promise((resolve) => setTimeout(resolve, retryDelays[tries] ?? retryDelays.at(-1)));
    }
  }

  /** Without its user's doing. He is told why. */
  function turnOff(forward: Forward, problem: string | null): void {
    if (!isOn(forward)) return;
    const { sessionId, runtime } = forward;
    forward.problem =
      problem ?? i18n.t(runtime ? 'errors:connection.disconnected' : 'tools:portForwarding.connectionFailed');
    forward.offSince = Date.now();
    forward.sessionId = null;
    publish();
    letGo(runtime);
    void release(sessionId);
  }

  async function switchRuleOff(ruleId: string): Promise<void> {
    const forward = forwards.get(ruleId);
    if (!forward) return;
    forwards.delete(ruleId);
    publish();
    if (forward.runtime) await getVelmoraNativeModule().stopPortForward(forward.runtime.forwardId);
    await release(forward.sessionId);
  }

  /** Ends the session when it was opened for forwards alone and nobody wants one any more. */
  async function release(sessionId: string | null): Promise<void> {
    const session = sessions.get(sessionId ?? '');
    if (session && portForwardSessionCanBeReleased(session.purpose, [...forwards.values()], session.id))
      await manager.destroy(session.id);
  }

  return {
    /** How it goes stands in the forward's record. */
    switchRuleOn(ruleId: string): void {
      const last = forwards.get(ruleId);
      if (last && isOn(last)) return;
      void begin({ ...newForward, id: ruleId, lastPort: last?.lastPort ?? 0 });
    },

    /** Also ends the session that was opened for forwards alone, with its last one. */
    switchRuleOff,

    /** The user has read why it is off. One that did run still says so in its row. */
    markAsTold(ruleId: string): void {
      const forward = forwards.get(ruleId);
      if (!forward || isOn(forward)) return;
      if (forward.runtime) forward.isTold = true;
      else forwards.delete(ruleId);
      publish();
    },

    /** What the last host had, once its sessions are here. */
    takeUpPortForwards(left: readonly ManagedPortForward[]): void {
      for (const forward of left) {
        if (forward.offSince !== null || sessions.get(forward.sessionId ?? ''))
          forwards.set(forward.id, { ...forward });
        else void begin({ ...forward, sessionId: null });
      }
      publish();
    },

    /** They come back whenever their connection does. */
    carriesPortForwards: (sessionId: string): boolean => carriedBy(sessionId).some(({ runtime }) => runtime),

    /** For a lost connection that won't come back by itself. */
    givePortForwardsUp(sessionId: string, reason = sessions.get(sessionId)?.error ?? null): void {
      for (const forward of carriedBy(sessionId)) turnOff(forward, reason);
    },

    subscribePortForwardStore: list.listen,
    /** The same list until something changes. */
    getPortForwardsSnapshot: list.get,
  };
}

export const newForward: Omit<ManagedPortForward, 'id' | 'lastPort'> = {
  sessionId: null,
  config: null,
  runtime: null,
  problem: null,
  offSince: null,
  isTold: false,
};

/** As the next host finds it. */
export const withoutConnection = ({ error, ...runtime }: PortForwardRuntime): PortForwardRuntime => ({
  ...runtime,
  status: 'starting',
  activeConnectionCount: 0,
});

/** A lost one still holds its port. */
function letGo(runtime: PortForwardRuntime | null): void {
  if (runtime)
    getVelmoraNativeModule()
      .stopPortForward(runtime.forwardId)
      .catch(() => {});
}

async function listen(
  connectionId: string,
  config: PortForwardConfig,
  lastPort: number,
): Promise<PortForwardRuntime> {
  const { startPortForward } = getVelmoraNativeModule();
  if (config.listenPort === 0 && lastPort !== 0) {
    try {
      return await startPortForward(connectionId, { ...config, listenPort: lastPort });
    } catch {
      // Someone else has it now.
    }
  }
  return startPortForward(connectionId, config);
}
