import type { Unlisten } from '#contract/listen.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { PortForwardRule } from '#core/port-forwards/port-forward-records.ts';
import { parseZorvanePortForwardTarget } from '#core/port-forwards/zorvane-port-forward-target.ts';
import { createSignal } from '#core/signal.ts';
import { resolveZorvaneSSHAsset } from '#session/bastion/zorvane-assets.host.ts';
import type { ManagedSSHSession } from '#session/managed-session.ts';
import { portForwardConfigFromRule } from '#session/port-forward-rules.ts';
import type { createSessionManager } from '#session/session-manager.ts';

type SessionManager = Pick<
  ReturnType<typeof createSessionManager>,
  | 'getSession'
  | 'subscribeStore'
  | 'openPortForwardSession'
  | 'openZorvanePortForwardSession'
  | 'startPortForward'
  | 'stopPortForward'
  | 'releasePortForwardSessionIfIdle'
>;

/** A rule on its way from the tap on its switch to a running forward. */
interface RuleStart {
  ruleId: string;
  /** Null until the session has been opened. */
  sessionId: string | null;
  isCancelled: boolean;
}

/** They go on when the user leaves the screen; only a question needs somebody to answer it. */
export class RuleStarts {
  private readonly manager: SessionManager;
  private readonly onFailure: (reason: string) => void;
  private readonly changed = createSignal();
  private starts: readonly RuleStart[] = [];
  private screens = 0;

  constructor(manager: SessionManager, onFailure: (reason: string) => void) {
    this.manager = manager;
    this.onFailure = onFailure;
  }

  readonly listen = (listener: () => void): Unlisten => this.changed.listen(listener);
  /** The same list until something changes. */
  readonly get = (): readonly RuleStart[] => this.starts;

  /** A screen is there that shows the questions of the sessions. */
  watch(): Unlisten {
    this.screens++;
    return () => {
      this.screens--;
      this.changed.emit();
    };
  }

  /** Never rejects. */
  async start(rule: PortForwardRule): Promise<void> {
    if (this.starts.some(({ ruleId }) => ruleId === rule.id)) return;
    const start: RuleStart = { ruleId: rule.id, sessionId: null, isCancelled: false };
    this.update([...this.starts, start]);
    try {
      const sessionId = await this.openSession(rule, start);
      if (sessionId && (await this.untilConnected(sessionId, start))) {
        const config = portForwardConfigFromRule(rule);
        const { forwardId } = await this.manager.startPortForward(sessionId, config, rule.id);
        if (start.isCancelled) await this.manager.stopPortForward(forwardId);
      }
    } catch (error) {
      if (start.isCancelled) return;
      this.onFailure(error instanceof SessionFailure ? error.message : translateError(error));
    } finally {
      this.update(this.starts.filter((each) => each !== start));
      this.release(start);
    }
  }

  cancel(matches: (start: RuleStart) => boolean): void {
    for (const start of this.starts) if (matches(start)) start.isCancelled = true;
    this.changed.emit();
  }

  /** Null when the start was cancelled meanwhile: nothing has then been opened. */
  private async openSession({ hostId }: PortForwardRule, start: RuleStart): Promise<string | null> {
    const target = parseZorvanePortForwardTarget(hostId);
    const asset = target && (await resolveZorvaneSSHAsset(target));
    if (start.isCancelled) return null;
    start.sessionId = await (asset
      ? this.manager.openZorvanePortForwardSession(asset.profileId, asset.asset)
      : this.manager.openPortForwardSession(hostId));
    this.update([...this.starts]);
    return start.sessionId;
  }

  /** False: the start was cancelled. Rejects when there will be no connection. */
  private untilConnected(sessionId: string, start: RuleStart): Promise<boolean> {
    const { promise, resolve, reject } = Promise.withResolvers<boolean>();
    const check = () => {
      const session = this.manager.getSession(sessionId);
      if (session && isAsking(session) && this.screens === 0) start.isCancelled = true;
      if (start.isCancelled) resolve(false);
      else if (session?.status === 'connected') resolve(true);
      else if (!session || hasEnded(session)) {
        reject(new SessionFailure(session?.error ?? i18n.t('tools:portForwarding.connectionFailed')));
      }
    };
    const unlisten = [this.manager.subscribeStore(check), this.changed.listen(check)];
    check();
    return promise.finally(() => {
      for (const end of unlisten) end();
    });
  }

  /** Another rule may wait for the same session. */
  private release({ sessionId }: RuleStart): void {
    if (!sessionId || this.starts.some((start) => start.sessionId === sessionId)) return;
    this.manager
      .releasePortForwardSessionIfIdle(sessionId)
      .catch((error) => console.warn('[PortForward] Failed to release session', translateError(error)));
  }

  private update(starts: readonly RuleStart[]): void {
    this.starts = starts;
    this.changed.emit();
  }
}

export const isAsking = ({ pendingHostKey, pendingAuthentication }: ManagedSSHSession): boolean =>
  Boolean(pendingHostKey ?? pendingAuthentication);

/** Its message is the user's own text. */
class SessionFailure extends Error {}

const hasEnded = (session: ManagedSSHSession): boolean =>
  !isAsking(session) && !session.willReconnect && ['failed', 'disconnected'].includes(session.status);
