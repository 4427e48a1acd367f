import type { ProcessState } from '#contract/ssh/processes.ts';
import { localeFormat } from '#core/localization/locale-format.ts';

/** With one decimal, so that the points of a column stand below each other. */
export const formatPercent = (value: number): string =>
  `${localeFormat.formatNumber(value, { minimumFractionDigits: 1, maximumFractionDigits: 1 })}%`;

const tones: Partial<Record<ProcessState, 'success' | 'warning' | 'danger'>> = {
  running: 'success',
  waiting: 'warning',
  stopped: 'warning',
  zombie: 'danger',
};

export const processTone = (state: ProcessState) => tones[state] ?? 'neutral';
