import type { Host } from '#core/hosts/host.ts';
import type { ManagedPortForward } from '#session/port-forwards.ts';
import { ToggleSwitch } from '#ui/controls/toggle-switch.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { ForwardRow } from './forward-row.tsx';
import { forwardProblem, runtimeTargetText } from './rule-texts.ts';
import { useStopForward } from './use-stop-forward.ts';

interface UnmatchedRuntimeRowProps {
  forward: ManagedPortForward;
  host: Host | null;
}

/** A forward without a rule: it can only be stopped. */
export function UnmatchedRuntimeRow({ forward, host }: UnmatchedRuntimeRowProps) {
  const { t } = useTranslation('tools');
  const { isStopping, stop } = useStopForward(forward.forwardId);
  return (
    <ForwardRow
      host={host}
      title={`${forward.listenAddress} → ${runtimeTargetText(forward)}`}
      problem={forwardProblem(forward)}
      detail={`${host?.name ?? t('portForwarding.unknownHost')} · ${t(`portForwarding.modes.${forward.mode}`)}`}
      progress={isStopping ? t('portForwarding.status.stopping') : undefined}
    >
      <ToggleSwitch
        accessibilityLabel={t('portForwarding.stop')}
        value={!isStopping}
        disabled={isStopping}
        onValueChange={() => void stop()}
      />
    </ForwardRow>
  );
}
