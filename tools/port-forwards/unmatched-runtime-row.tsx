import type { Host } from '#core/hosts/host.ts';
import type { ManagedPortForward } from '#session/port-forwards.ts';
import { ToggleSwitch } from '#ui/controls/toggle-switch.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { ForwardRow } from './forward-row.tsx';
import { forwardProblem, runtimeTargetText } from './rule-texts.ts';
import { useRuleSwitch } from './use-rule-switch.ts';

interface UnmatchedRuntimeRowProps {
  forward: ManagedPortForward;
  host: Host | null;
}

/** A forward whose rule is gone: it can only be stopped. */
export function UnmatchedRuntimeRow({ forward, host }: UnmatchedRuntimeRowProps) {
  const { t } = useTranslation('tools');
  const { isOn, isStopping, switchTo } = useRuleSwitch(forward.id, forward);
  const { runtime } = forward;
  if (!runtime) return null;
  return (
    <ForwardRow
      host={host}
      title={`${runtime.listenAddress} → ${runtimeTargetText(runtime)}`}
      problem={forwardProblem(runtime)}
      detail={`${host?.name ?? t('portForwarding.unknownHost')} · ${t(`portForwarding.modes.${runtime.mode}`)}`}
      progress={isStopping ? t('portForwarding.status.stopping') : undefined}
    >
      <ToggleSwitch
        accessibilityLabel={t('portForwarding.stop')}
        value={isOn}
        onValueChange={() => switchTo(false)}
      />
    </ForwardRow>
  );
}
