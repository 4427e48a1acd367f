import { Ellipsis } from 'lucide-react';
import { memo } from 'react';
import type { ManagedSSHSession } from '#session/managed-session.ts';
import { isOpen } from '#session/managed-session.ts';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import type { FoldedSections } from '#ui/section-list/section.ts';
import { SectionList } from '#ui/section-list/section-list.tsx';
import { HostCard } from './host-card.tsx';
import styles from './host-list.module.css';
import type { HostListItem, HostListSection } from './host-list-model.ts';
import type { HostTarget } from './host-target.ts';
import { terminalSessionsOf } from './terminal-sessions.ts';

interface HostListProps {
  sections: readonly HostListSection[];
  folded: FoldedSections | null;
  sessions: readonly ManagedSSHSession[];
  selectedId: string | null;
  /** A press shows the host beside the list, where the selected one is. Else it opens the host. */
  isSplit: boolean;
  wantedKey: string | null;
  onWantedShown: () => void;
  /** `again`: by a second click, or with the keyboard on the selected one. */
  onPress: (item: HostListItem, again: boolean) => void;
  onMore: (target: HostTarget) => void;
}

export const HostList = memo(function HostList({
  sessions,
  selectedId,
  isSplit,
  onPress,
  onMore,
  ...list
}: HostListProps) {
  return (
    <SectionList {...list} keyOf={({ id }) => id}>
      {(item) => (
        <HostRow
          item={item}
          activeSessionCount={terminalSessionsOf(item.target, sessions).filter(isOpen).length}
          isSelected={item.id === selectedId}
          isSplit={isSplit}
          onPress={onPress}
          onMore={onMore}
        />
      )}
    </SectionList>
  );
});

interface HostRowProps extends Pick<HostListProps, 'isSplit' | 'onPress' | 'onMore'> {
  item: HostListItem;
  isSelected: boolean;
  activeSessionCount: number;
}

const HostRow = memo(function HostRow({
  item,
  isSelected,
  isSplit,
  activeSessionCount,
  onPress,
  onMore,
}: HostRowProps) {
  const { t } = useTranslation('hosts');
  const { host } = item.target;
  return (
    <HostCard
      host={host}
      connectionLabel={item.connectionLabel}
      activeSessionCount={activeSessionCount}
      accessibilityLabel={isSplit ? host.name : undefined}
      selected={isSelected}
      onPress={({ detail: clicks }) => onPress(item, isSelected && clicks !== 1)}
      onMenu={() => onMore(item.target)}
      accessory={
        <IconButton
          icon={Ellipsis}
          appearance="plain"
          className={styles.more}
          accessibilityLabel={t('accessibility.moreActions', { name: host.name })}
          aria-description={t('accessibility.moreActionsHint')}
          onClick={() => onMore(item.target)}
        />
      }
    />
  );
});
