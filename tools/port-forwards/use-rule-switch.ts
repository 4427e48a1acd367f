import { startTransition, useOptimistic } from 'react';
import type { ManagedPortForward } from '#session/port-forwards.ts';
import { sshSessionManager } from '#session/sessions.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { useTranslation } from '#ui/language/use-translation.ts';

/** The switch of a rule stands at once where its user has put it. */
export function useRuleSwitch(ruleId: string, forward: ManagedPortForward | undefined) {
  const { t } = useTranslation('tools');
  const wasOn = forward?.offSince === null;
  const [isOn, showOn] = useOptimistic(wasOn);
  return {
    isOn,
    isStopping: wasOn && !isOn,
    switchTo(on: boolean) {
      startTransition(async () => {
        showOn(on);
        try {
          await (on ? sshSessionManager.switchRuleOn(ruleId) : sshSessionManager.switchRuleOff(ruleId));
        } catch (error) {
          void showOperationError(t(on ? 'portForwarding.startFailed' : 'portForwarding.stopFailed'), error);
        }
      });
    },
  };
}
