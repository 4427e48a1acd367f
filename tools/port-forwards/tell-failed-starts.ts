import { reportError } from '#core/errors/report-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { listPortForwards } from '#core/port-forwards/port-forward-store.host.ts';
import type { ManagedPortForward } from '#session/port-forwards.ts';
import { sshSessionManager } from '#session/sessions.ts';
import { showMessage } from '#ui/alerts/show-message.ts';

/** Called once by a page: the user hears of a forward that didn't start on whichever screen, also after a reload. */
export function tellFailedStarts(): void {
  const shown = new Set<string>();
  const look = () => {
    const news = sshSessionManager
      .getPortForwardsSnapshot()
      .filter(({ id, offSince, isTold }) => offSince !== null && !isTold && !shown.has(id));
    // A lost connection takes several along.
    for (const forwards of Map.groupBy(news, ({ problem }) => problem).values())
      void tell(forwards).catch(reportError);
  };
  const tell = async (forwards: readonly ManagedPortForward[]) => {
    const ids = forwards.map(({ id }) => id);
    for (const id of ids) shown.add(id);
    const rules = await listPortForwards().catch(() => []);
    const names = rules.filter(({ id }) => ids.includes(id)).map(({ name }) => name);
    const hadRun = forwards.some(({ runtime }) => runtime);
    await showMessage(
      i18n.t(`tools:portForwarding.${hadRun ? 'ended' : 'startFailed'}`),
      [names.join(', '), forwards[0]?.problem].filter(Boolean).join('\n'),
    );
    await Promise.all(ids.map((id) => sshSessionManager.markRuleAsTold(id)));
    for (const id of ids) shown.delete(id);
  };
  sshSessionManager.subscribePortForwardStore(look);
  look();
}
