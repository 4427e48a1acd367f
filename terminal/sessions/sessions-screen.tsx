import { Trash2 } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { type HostSummary, listHostSummaries } from '#core/hosts/host-summaries.host.ts';
import { recentConnectionsChanged } from '#session/recent-connection-changes.ts';
import { listSessionHistories } from '#session/recent-connections.host.ts';
import { TransfersOfAllServers } from '#sftp/transfers/transfers-of-all-servers.tsx';
import { Button } from '#ui/controls/button.tsx';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { PageHeader } from '#ui/controls/page-header.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';
import { Screen } from '#ui/controls/screen.tsx';
import { SearchField } from '#ui/controls/search-field.tsx';
import { SectionHeader } from '#ui/controls/section-header.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useAdaptiveLayout } from '#ui/layout/adaptive-layout.ts';
import { AdaptiveSplitView } from '#ui/layout/adaptive-split-view.tsx';
import { RowGroup } from '#ui/library/row-group.tsx';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { useFocusEffect } from '#ui/navigation/screen.tsx';
import { useManagedSSHSessions } from '#ui/sessions/use-managed-sessions.ts';
import { ActiveSessionRow } from './active-session-row.tsx';
import { confirmClearHistory, confirmDeleteHistory } from './forget-recent-connections.ts';
import { HistoryRow } from './history-row.tsx';
import { openSessionItem } from './open-session-item.ts';
import { SessionDetailPane } from './session-detail-pane.tsx';
import {
  activeSessionItems,
  type RecentConnectionItem,
  recentConnectionItems,
  type SessionItem,
} from './session-item.ts';
import styles from './sessions-screen.module.css';

/** The second tab: the terminals that go on, and the hosts to come back to. */
export function SessionsScreen() {
  const { t } = useTranslation('sessions');
  const { isExpanded } = useAdaptiveLayout();
  const { data, retry } = useLibraryData(listRecentConnections);
  const reload = useEffectEvent(retry);
  useEffect(() => recentConnectionsChanged.listen(() => reload()), []);
  const sessions = useManagedSSHSessions();
  const [query, setQuery] = useState('');
  const [selectedKey, setSelectedKey] = useState<string | null>(null);

  const { histories, hosts } = data ?? nothingRecent;
  const active = activeSessionItems(sessions, hosts, query);
  const recent = recentConnectionItems(histories, hosts, query);
  const items: SessionItem[] = [...active, ...recent];
  const [first] = items;
  if (selectedKey === null && first) setSelectedKey(first.key);
  // Where the chosen one is gone, no other comes under the pointer: its buttons would be taken for those of the first.
  const shown = isExpanded ? items.find(({ key }) => key === selectedKey) : undefined;
  useFocusEffect(() => {
    if (!shown) setSelectedKey(null);
  });

  const row = (item: SessionItem) => ({
    selected: isExpanded ? item === shown : null,
    onPress: () => (isExpanded ? setSelectedKey(item.key) : openSessionItem(item)),
  });
  const forget = (item: RecentConnectionItem) => void confirmDeleteHistory(item.history);

  const list = (
    <PageScroll contentWidth={isExpanded ? 'full' : 'list'} contentContainerStyle={{ gap: 14 }}>
      <PageHeader
        title={t('title')}
        action={
          histories.length > 0 && (
            <Button
              variant="ghost"
              size="sm"
              icon={Trash2}
              className={styles.clear}
              label={t('actions.clear')}
              aria-label={t('actions.clearRecent')}
              onClick={() => void confirmClearHistory()}
            />
          )
        }
      />
      <SearchField value={query} onChangeText={setQuery} placeholder={t('searchPlaceholder')} />
      <TransfersOfAllServers />
      {active.length > 0 && (
        <section>
          <SectionHeader title={t('sections.active')} detail={String(active.length)} />
          <RowGroup>
            {active.map((item) => (
              <ActiveSessionRow key={item.key} session={item.session} name={item.name} {...row(item)} />
            ))}
          </RowGroup>
        </section>
      )}
      {recent.length > 0 && (
        <section>
          <SectionHeader title={t('sections.recent')} detail={String(recent.length)} />
          <RowGroup>
            {recent.map((item) => (
              <HistoryRow key={item.key} item={item} {...row(item)} onDelete={() => forget(item)} />
            ))}
          </RowGroup>
        </section>
      )}
      {data && items.length === 0 && <NothingListed isSearching={query !== ''} />}
    </PageScroll>
  );

  if (!isExpanded) return <Screen>{list}</Screen>;
  return (
    <Screen>
      <AdaptiveSplitView
        sidebar={list}
        detail={
          shown ? (
            <SessionDetailPane key={shown.key} item={shown} onDelete={forget} />
          ) : (
            <EmptyState title={t('empty.selectionTitle')} description={t('empty.selectionDescription')} />
          )
        }
      />
    </Screen>
  );
}

function NothingListed({ isSearching }: { isSearching: boolean }) {
  const { t } = useTranslation('sessions');
  if (isSearching) {
    return <EmptyState title={t('empty.searchTitle')} description={t('empty.searchDescription')} />;
  }
  return (
    <EmptyState
      title={t('empty.title')}
      description={t('empty.description')}
      actionLabel={t('empty.goToHosts')}
      onAction={() => navigation.selectTab('/')}
    />
  );
}

async function listRecentConnections() {
  const [histories, hosts] = await Promise.all([listSessionHistories(), listHostSummaries()]);
  return { histories, hosts: new Map(hosts.map((host) => [host.id, host])) };
}

const nothingRecent = { histories: [], hosts: new Map<string, HostSummary>() };
