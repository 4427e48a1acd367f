import type { SystemdUnitState } from '#contract/ssh/systemd.ts';
import type { StatusTone } from '#tools/panel/status-tone.ts';

type ActiveState = Pick<SystemdUnitState, 'activeState' | 'subState'>;

export const hasFailed = ({ activeState, subState }: ActiveState): boolean =>
  activeState === 'failed' || subState === 'failed';

export function serviceTone(service: ActiveState): StatusTone {
  if (service.activeState === 'active') return 'success';
  if (hasFailed(service)) return 'danger';
  return /^(de)?activating$/.test(service.activeState) ? 'warning' : 'neutral';
}
