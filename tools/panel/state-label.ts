import { i18n } from '#core/localization/i18n.ts';

const names = {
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
  degraded: 'degraded',
  running: 'running',
  exited: 'exited',
  dead: 'dead',
  created: 'created',
  paused: 'paused',
  restarting: 'restarting',
  partial: 'partial',
  '': 'unknown',
} as const;

/** A word of systemd or Docker in the user's language; one that has no translation as it stands. */
export const stateLabel = (word: string): string =>
  Object.hasOwn(names, word) ? i18n.t(`tools:systemdStates.${names[word as keyof typeof names]}`) : word;
