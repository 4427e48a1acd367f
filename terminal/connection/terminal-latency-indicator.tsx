import type { SessionLatency } from '#session/managed-session.ts';
import { classNames } from '#ui/controls/class-names.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useLinkState } from '#ui/layout/link-state.ts';
import styles from './terminal-latency-indicator.module.css';

interface TerminalLatencyIndicatorProps {
  latency: SessionLatency | null;
  /** To the text below. Screen readers still find it. */
  givesWay: boolean;
}

/** How long the server takes to answer, in a corner of the terminal. */
export function TerminalLatencyIndicator({ latency, givesWay }: TerminalLatencyIndicatorProps) {
  const { t } = useTranslation('terminal');
  // Without the host, the last figure would only look like news.
  const isCurrent = useLinkState() === 'connected';
  if (!latency || !isCurrent) return null;
  const { latencyMs, level, error } = latency;
  const label = error
    ? t('latency.error', { message: error })
    : t(`latency.${level}`, { latency: latencyMs ?? 0 });
  return (
    <span
      role="img"
      aria-label={label}
      className={classNames(styles.badge, styles[level], givesWay && styles.away)}
    >
      {latencyMs === undefined ? t('latency.unavailable') : `${latencyMs}ms`}
    </span>
  );
}
