import { Plus } from 'lucide-react';
import { useDeferredValue, useMemo, useRef, useState } from 'react';
import type { Host } from '../core/hosts/host.ts';
import { useManagedSSHSessions } from '../terminal/use-managed-sessions.ts';
import { EmptyState } from '../ui/controls/empty-state.tsx';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { PageHeader } from '../ui/controls/page-header.tsx';
import { PageScroll } from '../ui/controls/page-scroll.tsx';
import { Screen } from '../ui/controls/screen.tsx';
import { SearchField } from '../ui/controls/search-field.tsx';
import { useTranslation } from '../ui/language/use-translation.ts';
import { navigation } from '../ui/navigation/navigation.ts';
import { AssetListSkeleton } from './asset-list-skeleton.tsx';
import { AssetStatus } from './asset-status.tsx';
import { HostActionSheet } from './host-action-sheet.tsx';
import { HostList } from './host-list.tsx';
import { buildLocalHostSections, countActiveSessions } from './host-list-model.ts';
import styles from './hosts-screen.module.css';
import { useHostAssets } from './use-host-assets.ts';

/** The first tab: the library of hosts. A tap opens a terminal. */
export function HostsScreen() {
  const { t } = useTranslation('hosts');
  const { hosts, hostGroups, hasData, error, retry } = useHostAssets();
  const sessions = useManagedSSHSessions();
  const [query, setQuery] = useState('');
  const [menuHost, setMenuHost] = useState<Host | null>(null);
  const scroller = useRef<HTMLDivElement>(null);
  const header = useRef<HTMLDivElement>(null);

  // The typed letter shows at once, the filtered list follows.
  const listQuery = useDeferredValue(query);
  const sections = useMemo(
    () =>
      buildLocalHostSections(hosts, hostGroups, listQuery, {
        ungrouped: t('groups.ungrouped'),
        unnamedGroup: t('groups.unnamed'),
      }),
    [hosts, hostGroups, listQuery, t],
  );
  const activeSessions = useMemo(() => countActiveSessions(sessions), [sessions]);

  const content = () => {
    if (!hasData && !error) return <AssetListSkeleton />;
    if (!hasData) {
      return (
        <EmptyState
          title={t('empty.localErrorTitle')}
          description={error || t('empty.localError')}
          actionLabel={t('actions.reload')}
          onAction={retry}
        />
      );
    }
    if (sections.length === 0 && listQuery) {
      return (
        <EmptyState title={t('empty.localSearchTitle')} description={t('empty.localSearchDescription')} />
      );
    }
    if (sections.length === 0) {
      return (
        <EmptyState
          title={t('empty.localTitle')}
          description={t('empty.localDescription')}
          actionLabel={t('actions.add')}
          onAction={addHost}
        />
      );
    }
    return (
      <HostList
        scroller={scroller}
        header={header}
        sections={sections}
        activeSessions={activeSessions}
        onOpen={openTerminal}
        onMore={setMenuHost}
      />
    );
  };

  return (
    <Screen>
      <PageScroll ref={scroller} contentContainerStyle={{ gap: 0 }}>
        <div ref={header} className={styles.header}>
          <PageHeader
            title={t('title')}
            action={
              <IconButton
                icon={Plus}
                className={styles.add}
                appearance="plain"
                accessibilityLabel={t('actions.add')}
                onClick={addHost}
              />
            }
          />
          <SearchField value={query} onChangeText={setQuery} placeholder={t('search.local')} />
          {hasData && error && <AssetStatus onRetry={retry} />}
        </div>
        {content()}
      </PageScroll>
      <HostActionSheet host={menuHost} onOpen={openTerminal} onClose={() => setMenuHost(null)} />
    </Screen>
  );
}

const addHost = () => navigation.push('/host-form');

/** A serial host comes from another device and can only be edited here. */
const openTerminal = ({ id, protocol }: Host) =>
  navigation.push(protocol === 'serial' ? '/host-form' : '/terminal', { hostId: id });
