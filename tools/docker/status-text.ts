import { i18n } from '#core/localization/i18n.ts';
import { localeFormat } from '#core/localization/locale-format.ts';

/** "Up 3 hours (healthy)", "Exited (137) About a minute ago" */
const pattern =
  /^(Created|Up|Exited|Restarting)(?: \((\d+)\))?(?: (?:(\d+)|About an?|Less than a) (second|minute|hour|day|week|month|year)s?)?(?: ago)?(?: \((healthy|unhealthy|Paused|health: starting)\))?$/;

const texts = { Created: 'created', Up: 'up', Exited: 'exited', Restarting: 'restarting' } as const;
const additions = {
  healthy: 'healthy',
  unhealthy: 'unhealthy',
  Paused: 'paused',
  'health: starting': 'starting',
} as const;

/** What Docker says of a container, in the user's language. */
export function dockerStatusText(status: string): string {
  const [, word, code = '', amount = 1, unit = 'second', addition] = pattern.exec(status) ?? [];
  if (!word) return status;
  const time = localeFormat.formatNumber(Number(amount), { style: 'unit', unit, unitDisplay: 'long' });
  const text = i18n.t(`tools:docker.status.${texts[word as keyof typeof texts]}`, { time, code });
  if (!addition) return text;
  return `${text} (${i18n.t(`tools:docker.status.${additions[addition as keyof typeof additions]}`)})`;
}
