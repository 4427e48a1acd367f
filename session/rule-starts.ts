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
  | 'releasePortForwardSessionIfIdle'
  | 'subscribeFailedRules'
  | 'subscribePortForwardStore'
>;

/** A rule on its way from the tap on its switch to a running forward, or one whose forward could not be kept running. */
export interface RuleStart {
  readonly ruleId: string;
  /** Null until the session has been opened. Its questions wait for the user. */
  readonly sessionId: string | null;
  /** The user has switched it off: the start is about to end. */
  readonly isCancelled: boolean;
  /** The user's text. The start is over, and stands here until the user has read it. */
  readonly failure: string | null;
  /** Until when the rule's forward did run, if it did. Milliseconds since 1970. */
  readonly endedAt?: number;
  /** The user knows. It stands here until the rule runs again. */
  readonly isTold?: true;
}

/** Leads rules through connection and questions to their forwards. */
export function createRuleStarts(manager: SessionManager) {
  const starts = new Map<string, RuleStart>();
  const list = createObserved<readonly RuleStart[]>([]);

  const publish = () => list.set([...starts.values()]);

  function update(ruleId: string, changes: Partial<RuleStart>): void {
    const start = starts.get(ruleId);
    if (start) starts.set(ruleId, { ...start, ...changes });
    publish();
  }

  const isCancelled = (ruleId: string) => starts.get(ruleId)?.isCancelled !== false;

  /** Null when the start was cancelled meanwhile: nothing has then been opened. */
  async function openSession({ id, hostId }: PortForwardRule): Promise<string | null> {
    const target = parseZorvanePortForwardTarget(hostId);
    const asset = target && (await resolveZorvaneSSHAsset(target));
    if (isCancelled(id)) return null;
    const sessionId = await (asset
      ? manager.openZorvanePortForwardSession(asset.profileId, asset.asset)
      : manager.openPortForwardSession(hostId));
    update(id, { sessionId });
    return sessionId;
  }

  /** False: the start was cancelled. Rejects when there will be no connection. */
  function untilConnected(ruleId: string, sessionId: string): Promise<boolean> {
    const { promise, resolve, reject } = Promise.withResolvers<boolean>();
    const check = () => {
      const session = manager.getSession(sessionId);
      if (isCancelled(ruleId)) resolve(false);
      else if (session?.status === 'connected') resolve(true);
      else if (!session || (isDown(session) && !session.willReconnect)) {
        reject(new SessionFailure(session?.error ?? i18n.t('tools:portForwarding.connectionFailed')));
      }
    };
    const unlisten = [manager.subscribeStore(check), list.listen(check)];
    check();
    return promise.finally(() => {
      for (const end of unlisten) end();
    });
  }

  /** Another rule may wait for the same session. */
  function release(sessionId: string | null | undefined): void {
    if (!sessionId || list.get().some((start) => start.sessionId === sessionId)) return;
    manager
      .releasePortForwardSessionIfIdle(sessionId)
      .catch((error) => console.warn('[PortForward] Failed to release session', translateError(error)));
  }

  manager.subscribeFailedRules(({ ruleIds, reason: failure }) => {
    for (const ruleId of ruleIds)
      starts.set(ruleId, { ruleId, sessionId: null, isCancelled: false, failure, endedAt: Date.now() });
    publish();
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
      const { id } = rule;
      if (starts.get(id)?.failure === null) return;
      starts.set(id, { ruleId: id, sessionId: null, isCancelled: false, failure: null });
      publish();
      let failure: string | null = null;
      try {
        const sessionId = await openSession(rule);
        if (sessionId && (await untilConnected(id, sessionId))) {
          const { forwardId } = await manager.startPortForward(
            sessionId,
            portForwardConfigFromRule(rule),
            id,
          );
          if (isCancelled(id)) await manager.stopPortForward(forwardId);
        }
      } catch (error) {
        failure = error instanceof SessionFailure ? error.message : translateError(error);
      }
      const sessionId = starts.get(id)?.sessionId;
      if (failure === null || isCancelled(id)) starts.delete(id);
      else starts.set(id, { ruleId: id, sessionId: null, isCancelled: false, failure });
      publish();
      release(sessionId);
    },

    /** Also forgets a failure that the user has read. */
    cancel(ruleId: string): void {
      const { failure, endedAt } = starts.get(ruleId) ?? {};
      if (failure && !endedAt) starts.delete(ruleId);
      update(ruleId, failure ? { isTold: true } : { isCancelled: true });
    },
  };
}

/** Its message is the user's own text. */
class SessionFailure extends Error {}
