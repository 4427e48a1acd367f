import { reportError } from '#core/errors/report-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { sshSessionManager } from '#session/sessions.ts';
import { showMessage } from '#ui/alerts/show-message.ts';

/** Called once by a page: the user hears of a forward that didn't start on whichever screen, also after a reload. */
export function tellFailedStarts(): void {
  const shown = new Set<string>();
  const look = () => {
    const news = sshSessionManager.getRuleStarts().filter(({ ruleId }) => !shown.has(ruleId));
    // A lost connection takes several along.
    for (const [failure, starts] of Map.groupBy(news, (start) => start.failure)) {
      if (failure === null) continue;
      const ruleIds = starts.map(({ ruleId }) => ruleId);
      void tell(ruleIds, failure).catch(reportError);
    }
  };
  const tell = async (ruleIds: string[], failure: string) => {
    for (const ruleId of ruleIds) shown.add(ruleId);
    await showMessage(i18n.t('tools:portForwarding.startFailed'), failure);
    await Promise.all(ruleIds.map((ruleId) => sshSessionManager.cancelRuleStart(ruleId)));
    for (const ruleId of ruleIds) shown.delete(ruleId);
  };
  sshSessionManager.subscribeRuleStarts(look);
  look();
}
