import type { ProcessSummary } from '#contract/ssh/processes.ts';
import { formatMoment } from '#core/localization/format-moment.ts';
import { formatFileSize } from '#sftp/entries/format-file-size.ts';
import { PanelRow } from '#tools/panel/panel-row.tsx';
import { StatusDot } from '#tools/panel/status-dot.tsx';
import { classNames } from '#ui/controls/class-names.ts';
import styles from './process-row.module.css';
import { formatPercent, processTone } from './process-texts.ts';

interface ProcessRowProps {
  process: ProcessSummary;
  /** What the list is sorted by. */
  sort: 'memory' | 'cpu';
  onPress: () => void;
}

export const ProcessRow = ({ process, sort, onPress }: ProcessRowProps) => {
  const { name, pid, user, state, startedAt, elapsed, memoryBytes, memoryPercent, cpuPercent } = process;
  const memory = `${formatFileSize(memoryBytes)} · ${formatPercent(memoryPercent)}`;
  const cpu = `CPU ${formatPercent(cpuPercent)}`;
  return (
    <PanelRow
      className={styles.row}
      aria-label={`${name}, PID ${pid}`}
      aria-description={`${memory}, ${cpu}`}
      onClick={onPress}
    >
      <StatusDot tone={processTone(state)} />
      <span className={styles.name}>{name}</span>
      <span>PID {pid}</span>
      <span className={styles.origin}>{`${user} · ${formatMoment(startedAt) || elapsed || '—'}`}</span>
      <span className={classNames(styles.memory, sort === 'memory' && styles.sorted)}>{memory}</span>
      <span className={classNames(styles.cpu, sort === 'cpu' && styles.sorted)}>{cpu}</span>
    </PanelRow>
  );
};
