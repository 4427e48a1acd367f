import { Play } from 'lucide-react';
import { useTranslation } from '#ui/language/use-translation.ts';
import { recentConnectionLabel } from './recent-connection-label.ts';
import type { RecentConnectionItem } from './session-item.ts';
import { SessionRow } from './session-row.tsx';

interface HistoryRowProps {
  item: RecentConnectionItem;
  selected: boolean | null;
  onPress: () => void;
  onDelete: () => void;
}

export function HistoryRow({ item, selected, onPress, onDelete }: HistoryRowProps) {
  const { t } = useTranslation('sessions');
  const { savedHost, history } = item;
  const { title } = history;
  return (
    <SessionRow
      name={title}
      logo={savedHost?.logo}
      detail={recentConnectionLabel(item)}
      {...(savedHost && { endIcon: Play })}
      accessibilityLabel={savedHost ? t('actions.reconnectTo', { name: title }) : title}
      selected={selected}
      disabled={!savedHost}
      swipeAction={{
        label: t('actions.deleteRecent'),
        accessibilityLabel: `${t('actions.deleteRecent')} ${title}`,
        tone: 'danger',
        onPress: onDelete,
      }}
      onPress={onPress}
    />
  );
}
