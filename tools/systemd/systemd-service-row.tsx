import type { SystemdService } from '#contract/ssh/systemd.ts';
import { PanelRow } from '#tools/panel/panel-row.tsx';
import { stateLabel } from '#tools/panel/state-label.ts';
import { StatusDot } from '#tools/panel/status-dot.tsx';
import { serviceTone } from './service-texts.ts';
import styles from './systemd-service-row.module.css';

interface SystemdServiceRowProps {
  service: SystemdService;
  onPress: () => void;
}

export function SystemdServiceRow({ service, onPress }: SystemdServiceRowProps) {
  const { name, description, activeState, subState, unitFileState } = service;
  const state = stateLabel(activeState);
  const tone = serviceTone(service);
  return (
    <PanelRow className={styles.row} aria-label={`${name}, ${state}`} onClick={onPress}>
      <StatusDot tone={tone} />
      <span className={styles.name}>{name}</span>
      <span className={styles.state} data-tone={tone}>
        {state}
      </span>
      <span className={styles.description}>{description || stateLabel(subState)}</span>
      <span className={styles.boot}>{stateLabel(unitFileState)}</span>
    </PanelRow>
  );
}
