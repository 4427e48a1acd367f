import { reportError } from '#core/errors/report-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { sshSessionManager } from '#session/sessions.ts';
import { showMessage } from '#ui/alerts/show-message.ts';

/** Called once by a page: the user hears of a forward that didn't start on whichever screen, also after a reload. */
export function tellFailedStarts(): void {
  const shown = new Set<string>();
  const look = () => {
    for (const { ruleId, failure } of sshSessionManager.getRuleStarts()) {
      if (failure !== null && !shown.has(ruleId)) void tell(ruleId, failure).catch(reportError);
    }
  };
  const tell = async (ruleId: string, failure: string) => {
    shown.add(ruleId);
    await showMessage(i18n.t('tools:portForwarding.startFailed'), failure);
    await sshSessionManager.cancelRuleStart(ruleId);
    shown.delete(ruleId);
  };
  sshSessionManager.subscribeRuleStarts(look);
  look();
}
