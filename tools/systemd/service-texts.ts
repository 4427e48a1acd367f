import type { SystemdUnitState } from '#contract/ssh/systemd.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { StatusTone } from '#tools/panel/status-tone.ts';

const stateNames = {
  active: 'active',
  inactive: 'inactive',
  failed: 'failed',
  loaded: 'loaded',
  activating: 'activating',
  deactivating: 'deactivating',
  reloading: 'reloading',
  enabled: 'enabled',
  'enabled-runtime': 'enabledRuntime',
  disabled: 'disabled',
  static: 'static',
  masked: 'masked',
  '': 'unknown',
} as const;

/** systemd's word in the user's language; one that has no translation as it stands. */
export const systemdStateLabel = (word: string): string =>
  Object.hasOwn(stateNames, word)
    ? i18n.t(`tools:systemdStates.${stateNames[word as keyof typeof stateNames]}`)
    : word;

type ActiveState = Pick<SystemdUnitState, 'activeState' | 'subState'>;

export const hasFailed = ({ activeState, subState }: ActiveState): boolean =>
  activeState === 'failed' || subState === 'failed';

export function serviceTone(service: ActiveState): StatusTone {
  if (service.activeState === 'active') return 'success';
  if (hasFailed(service)) return 'danger';
  return /^(de)?activating$/.test(service.activeState) ? 'warning' : 'neutral';
}
