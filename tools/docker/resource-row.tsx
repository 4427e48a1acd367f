import { Box, Boxes, ChevronRight, Database, Image, Network } from 'lucide-react';
import { formatMoment } from '#core/localization/format-moment.ts';
import { PanelRow } from '#tools/panel/panel-row.tsx';
import { stateLabel } from '#tools/panel/state-label.ts';
import { StatusDot } from '#tools/panel/status-dot.tsx';
import type { StatusTone } from '#tools/panel/status-tone.ts';
import { classNames } from '#ui/controls/class-names.ts';
import type { Icon } from '#ui/controls/icon.ts';
import { IconTile } from '#ui/controls/icon-tile.tsx';
import { Name } from '#ui/controls/name.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { type DockerItem, runningText, stateOf, titleOf } from './docker-item.ts';
import styles from './resource-row.module.css';
import { dockerStatusText } from './status-text.ts';

interface ResourceRowProps {
  item: DockerItem;
  disabled: boolean;
  onPress: () => void;
}

const icons: Record<DockerItem['kind'], Icon> = {
  project: Boxes,
  service: Box,
  container: Box,
  image: Image,
  volume: Database,
  network: Network,
};

export function ResourceRow({ item, disabled, onPress }: ResourceRowProps) {
  const { t } = useTranslation('tools');
  const state = stateOf(item);
  const title = titleOf(item);
  const subtitle = details().filter(Boolean).join(' · ');
  return (
    <PanelRow
      className={classNames(styles.row, item.kind === 'service' && styles.indented)}
      aria-label={`${title}, ${subtitle}`}
      disabled={disabled}
      onClick={onPress}
    >
      <IconTile icon={icons[item.kind]} tone={item.kind === 'service' ? 'muted' : 'accent'} />
      <span className={styles.texts}>
        <span className={styles.title}>
          {state && <StatusDot tone={dockerTone(state)} />}
          <Name name={title} className={styles.name} />
        </span>
        <span className={styles.subtitle}>{subtitle}</span>
      </span>
      <ChevronRight size={17} className={styles.chevron} />
    </PanelRow>
  );

  function details(): (string | false)[] {
    switch (item.kind) {
      case 'project':
        return [runningText(item.project), item.project.workingDir];
      case 'service':
        return [item.service.containers[0]?.image || t('docker.composeService')];
      case 'container': {
        const { image, status, state: word, ports } = item.container;
        return [image, dockerStatusText(status) || stateLabel(word), ports];
      }
      case 'image':
        return [
          item.image.size,
          formatMoment(item.image.createdAt),
          item.image.usedBy.length > 0 && t('docker.inUse'),
        ];
      case 'volume': {
        const { driver, scope, size, inUse } = item.volume;
        return [driver, scope, size, inUse && t('docker.inUse')];
      }
      case 'network': {
        const { driver, scope, internal } = item.network;
        return [driver, scope, internal && t('docker.internalNetwork')];
      }
    }
  }
}

const tones: Record<string, StatusTone> = {
  running: 'success',
  active: 'success',
  partial: 'warning',
  restarting: 'warning',
};

export const dockerTone = (state: string): StatusTone => tones[state.toLowerCase()] ?? 'neutral';
