import { reportError } from '#core/errors/report-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { listPortForwards } from '#core/port-forwards/port-forward-store.host.ts';
import { sshSessionManager } from '#session/sessions.ts';
import { showMessage } from '#ui/alerts/show-message.ts';

/** Called once by a page: the user hears of a forward that didn't start on whichever screen, also after a reload. */
export function tellFailedStarts(): void {
  const shown = new Set<string>();
  const look = () => {
    const news = sshSessionManager
      .getRuleStarts()
      .filter(({ ruleId, isTold }) => !isTold && !shown.has(ruleId));
    // A lost connection takes several along.
    for (const [failure, starts] of Map.groupBy(news, (start) => start.failure)) {
      if (failure === null) continue;
      const ruleIds = starts.map(({ ruleId }) => ruleId);
      void tell(ruleIds, failure, starts[0]?.endedAt).catch(reportError);
    }
  };
  const tell = async (ruleIds: string[], failure: string, endedAt: number | undefined) => {
    for (const ruleId of ruleIds) shown.add(ruleId);
    const rules = await listPortForwards().catch(() => []);
    const names = rules.filter(({ id }) => ruleIds.includes(id)).map(({ name }) => name);
    await showMessage(
      i18n.t(`tools:portForwarding.${endedAt ? 'ended' : 'startFailed'}`),
      [names.join(', '), failure].filter(Boolean).join('\n'),
    );
    await Promise.all(ruleIds.map((ruleId) => sshSessionManager.cancelRuleStart(ruleId)));
    for (const ruleId of ruleIds) shown.delete(ruleId);
  };
  sshSessionManager.subscribeRuleStarts(look);
  look();
}
