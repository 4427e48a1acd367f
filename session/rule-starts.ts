import { translateError } from '#core/errors/translate-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { PortForwardRule } from '#core/port-forwards/port-forward-records.ts';
import { parseZorvanePortForwardTarget } from '#core/port-forwards/zorvane-port-forward-target.ts';
import { createObserved } from '#platform/observed.ts';
import { resolveZorvaneSSHAsset } from './bastion/zorvane-assets.host.ts';
import { isDown } from './managed-session.ts';
import { portForwardConfigFromRule } from './port-forward-rules.ts';
import type { createSessionManager } from './session-manager.ts';

type SessionManager = Pick<
  ReturnType<typeof createSessionManager>,
  | 'getSession'
  | 'subscribeStore'
  | 'openPortForwardSession'
  | 'openZorvanePortForwardSession'
  | 'startPortForward'
  | 'stopPortForward'
  | 'holdPortForwardSession'
  | 'subscribeFailedRules'
  | 'subscribePortForwardStore'
>;

/** A rule on its way from the tap on its switch to a running forward, or one whose forward could not be kept running. */
export interface RuleStart {
  readonly ruleId: string;
  /** Null until the session has been opened. Its questions wait for the user. */
  readonly sessionId: string | null;
  /** The user's text. The start is over, and stands here until the user has read it. */
  readonly failure: string | null;
  /** Until when the rule's forward did run, if it did. Milliseconds since 1970. */
  readonly endedAt?: number;
  /** The user knows. It stands here until the rule runs again. */
  readonly isTold?: true;
}

interface Attempt {
  /** Fires when the user switches the rule off. */
  giveUp: AbortController;
  ended: Promise<void>;
}

/** Leads rules through connection and questions to their forwards. */
export function createRuleStarts(manager: SessionManager) {
  /** By rule. One that was switched off is gone at once. */
  const starts = new Map<string, RuleStart>();
  /** The last one of each rule. Switched off, it may still take a while to end. */
  const attempts = new Map<string, Attempt>();
  const list = createObserved<readonly RuleStart[]>([]);

  function show(start: RuleStart): void {
    starts.set(start.ruleId, start);
    publish();
  }

  const publish = () => list.set([...starts.values()]);

  async function attempt(rule: PortForwardRule, signal: AbortSignal): Promise<void> {
    const { id: ruleId } = rule;
    let release = () => {};
    let failure: string | null = null;
    try {
      const sessionId = await openSession(rule, signal);
      if (sessionId) release = manager.holdPortForwardSession(sessionId);
      if (sessionId && (await untilConnected(sessionId, signal))) {
        const forward = portForwardConfigFromRule(rule);
        const { forwardId } = await manager.startPortForward(sessionId, forward, ruleId);
        if (signal.aborted) await manager.stopPortForward(forwardId);
      }
    } catch (error) {
      failure = error instanceof SessionFailure ? error.message : translateError(error);
    }
    if (!signal.aborted) {
      starts.delete(ruleId);
      if (failure !== null) starts.set(ruleId, { ruleId, sessionId: null, failure });
      publish();
    }
    release();
  }

  /** Null when the user has switched the rule off meanwhile: nothing has then been opened. */
  async function openSession({ id, hostId }: PortForwardRule, signal: AbortSignal): Promise<string | null> {
    const target = parseZorvanePortForwardTarget(hostId);
    const asset = target && (await resolveZorvaneSSHAsset(target));
    if (signal.aborted) return null;
    const sessionId = await (asset
      ? manager.openZorvanePortForwardSession(asset.profileId, asset.asset)
      : manager.openPortForwardSession(hostId));
    if (!signal.aborted) show({ ruleId: id, sessionId, failure: null });
    return sessionId;
  }

  /** False: the user has switched the rule off. Rejects when there will be no connection. */
  function untilConnected(sessionId: string, signal: AbortSignal): Promise<boolean> {
    const { promise, resolve, reject } = Promise.withResolvers<boolean>();
    const check = () => {
      const session = manager.getSession(sessionId);
      if (signal.aborted) resolve(false);
      else if (session?.status === 'connected') resolve(true);
      else if (!session || (isDown(session) && !session.willReconnect)) {
        reject(new SessionFailure(session?.error ?? i18n.t('tools:portForwarding.connectionFailed')));
      }
    };
    signal.addEventListener('abort', check);
    const unlisten = manager.subscribeStore(check);
    check();
    return promise.finally(unlisten);
  }

  manager.subscribeFailedRules(({ ruleIds, reason: failure }) => {
    for (const ruleId of ruleIds) show({ ruleId, sessionId: null, failure, endedAt: Date.now() });
  });
  manager.subscribePortForwardStore((forwards) => {
    const back = forwards.filter(
      ({ ruleId = '', status }) => status === 'running' && starts.get(ruleId)?.endedAt,
    );
    for (const { ruleId = '' } of back) starts.delete(ruleId);
    if (back.length > 0) publish();
  });

  return {
    listen: list.listen,
    /** The same list until something changes. */
    get: list.get,

    /** Resolves when the forward runs or never will. Never rejects. */
    async start(rule: PortForwardRule): Promise<void> {
      const { id: ruleId } = rule;
      if (starts.get(ruleId)?.failure === null) return;
      const last = attempts.get(ruleId);
      const giveUp = new AbortController();
      show({ ruleId, sessionId: null, failure: null });
      const ended = Promise.resolve(last?.ended).then(() => attempt(rule, giveUp.signal));
      attempts.set(ruleId, { giveUp, ended });
      await ended;
    },

    /** Also forgets a failure that the user has read. */
    cancel(ruleId: string): void {
      const start = starts.get(ruleId);
      attempts.get(ruleId)?.giveUp.abort();
      starts.delete(ruleId);
      if (start?.endedAt) show({ ...start, isTold: true });
      else publish();
    },
  };
}

/** Its message is the user's own text. */
class SessionFailure extends Error {}
