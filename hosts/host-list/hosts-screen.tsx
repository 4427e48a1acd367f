import { Sparkles } from 'lucide-react';
import { useCallback, useLayoutEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { useSignInAgain } from '#hosts/use-sign-in-again.ts';
import { classNames } from '#ui/controls/class-names.ts';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { IconButton } from '#ui/controls/icon-button.tsx';
import notice from '#ui/controls/notice-dot.module.css';
import { PageHeader } from '#ui/controls/page-header.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';
import { Screen } from '#ui/controls/screen.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useAdaptiveLayout } from '#ui/layout/adaptive-layout.ts';
import { AdaptiveSplitView } from '#ui/layout/adaptive-split-view.tsx';
import { AssetStatus } from '#ui/library/asset-status.tsx';
import { navigation } from '#ui/navigation/navigation.ts';
import { useIsFocused } from '#ui/navigation/screen.tsx';
import type { FoldedSections } from '#ui/section-list/section.ts';
import { nameWithNotice, useAskingAssistant } from '#ui/sessions/use-asking-assistant.ts';
import { useManagedSSHSessions } from '#ui/sessions/use-managed-sessions.ts';
import { AssetListSkeleton } from './asset-list-skeleton.tsx';
import { AssetSourceSwitcher } from './asset-source-switcher.tsx';
import { editHost, HostActionSheet } from './host-action-sheet.tsx';
import { HostAddMenu } from './host-add-menu.tsx';
import { HostDetailPane } from './host-detail-pane.tsx';
import { HostList } from './host-list.tsx';
import { type HostListItem, type HostListSection, searchHostSections } from './host-list-model.ts';
import { HostSearch } from './host-search.tsx';
import { openOrResume } from './host-session-actions.ts';
import { type HostTarget, targetTerminalProtocol } from './host-target.ts';
import styles from './hosts-screen.module.css';
import { justSaved } from './just-saved.ts';
import { useFoldedSections } from './use-folded-sections.ts';
import { useHostAssets } from './use-host-assets.ts';

/** The first tab. A tap on a host opens a terminal; in a wide window it shows the host beside the list. */
export function HostsScreen() {
  const { t } = useTranslation('hosts');
  const { isExpanded } = useAdaptiveLayout();
  const { source, selectSource, bastion, sections, isPartial, error, isUpdating, retry } = useHostAssets();
  const signIn = useSignInAgain(source === 'zorvane' ? bastion?.id : undefined, retry);
  const storedFolds = useFoldedSections(source, bastion?.id ?? '');
  const sessions = useManagedSSHSessions();
  const [query, setQuery] = useState('');
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const [wantedId, setWantedId] = useState<string | null>(null);
  const [menuTarget, setMenuTarget] = useState<HostTarget | null>(null);

  const isSearching = query.trim() !== '';
  // A search looks into folded sections too.
  const folded = isSearching ? null : storedFolds;
  const found = useMemo(() => searchHostSections(sections ?? [], query), [sections, query]);
  const shown = isExpanded ? shownItem(found, folded, selectedId) : null;
  const press = useCallback(
    (item: HostListItem, again: boolean) => {
      setSelectedId(isExpanded ? item.id : null);
      if (!isExpanded || again) open(item.target);
    },
    [isExpanded],
  );
  const forgetWanted = useCallback(() => setWantedId(null), []);

  const saved = useSyncExternalStore(justSaved.listen, justSaved.get);
  const isFocused = useIsFocused();
  // Before the list is painted without it.
  useLayoutEffect(() => {
    if (!saved || !isFocused || !storedFolds) return;
    const item = sections?.flatMap(({ items }) => items).find(({ id }) => id === saved.id);
    // The list may have yet to read what was saved.
    if (!item || item.target.host.updatedAt < saved.updatedAt) return;
    const section = found.find(({ items }) => items.includes(item));
    if (!section) setQuery('');
    else if (folded?.has(section.id)) folded.toggle(section.id);
    else {
      setSelectedId(item.id);
      setWantedId(saved.id);
      justSaved.set(null);
    }
  }, [saved, isFocused, sections, found, storedFolds, folded]);

  const list = (
    <PageScroll
      className={styles.hosts}
      contentWidth={isExpanded ? 'full' : 'list'}
      contentContainerStyle={{ gap: 0 }}
    >
      <div className={styles.header}>
        <PageHeader
          title={t('title')}
          center={
            bastion && (
              <AssetSourceSwitcher source={source} remoteLabel={bastion.label} onSelect={selectSource} />
            )
          }
          action={
            <div className={styles.actions}>
              <AssistantButton />
              {source === 'local' ? <HostAddMenu /> : <span className={styles.slot} />}
            </div>
          }
        />
        <HostSearch
          placeholder={t(source === 'local' ? 'search.local' : 'search.remote')}
          query={query}
          onSearch={setQuery}
        />
        {sections && (error || isUpdating) && (
          <AssetStatus error={error} isUpdating={isUpdating} onRetry={retry} onSignIn={signIn} />
        )}
      </div>
      {content()}
    </PageScroll>
  );

  return (
    <Screen>
      {isExpanded ? <AdaptiveSplitView sidebar={list} detail={detail()} /> : list}
      <HostActionSheet target={menuTarget} sessions={sessions} onClose={() => setMenuTarget(null)} />
    </Screen>
  );

  function content() {
    const texts = emptyTexts[source];
    if (!sections && error) {
      return (
        <EmptyState
          title={t(texts.errorTitle)}
          description={error}
          actionLabel={t(signIn ? 'status.signIn' : 'actions.reload')}
          onAction={signIn ?? retry}
        />
      );
    }
    if (!sections || !storedFolds || (isPartial && found.length === 0)) return <AssetListSkeleton />;
    if (found.length === 0 && query) {
      return <EmptyState title={t(texts.searchTitle)} description={t(texts.searchDescription)} />;
    }
    if (found.length === 0) {
      return (
        <EmptyState
          title={t(texts.title)}
          description={t(texts.description)}
          actionLabel={source === 'local' ? t('actions.add') : undefined}
          onAction={() => navigation.push('/host-form')}
        />
      );
    }
    return (
      <HostList
        sections={found}
        folded={folded}
        sessions={sessions}
        selectedId={isExpanded ? (shown?.id ?? null) : selectedId}
        isSplit={isExpanded}
        wantedKey={wantedId}
        onWantedShown={forgetWanted}
        onPress={press}
        onMore={setMenuTarget}
      />
    );
  }

  function detail() {
    if (shown)
      return <HostDetailPane key={shown.id} item={shown} sessions={sessions} onMore={setMenuTarget} />;
    if (found.length === 0 && !query) return null;
    const reason = found.length > 0 ? 'collapsed' : 'selection';
    return <EmptyState title={t(`empty.${reason}Title`)} description={t(`empty.${reason}Description`)} />;
  }
}

const emptyTexts = {
  local: {
    title: 'empty.localTitle',
    description: 'empty.localDescription',
    searchTitle: 'empty.localSearchTitle',
    searchDescription: 'empty.localSearchDescription',
    errorTitle: 'empty.localErrorTitle',
  },
  zorvane: {
    title: 'empty.remoteTitle',
    description: 'empty.remoteDescription',
    searchTitle: 'empty.remoteSearchTitle',
    searchDescription: 'empty.remoteSearchDescription',
    errorTitle: 'empty.remoteErrorTitle',
  },
} as const;

function AssistantButton() {
  const { t } = useTranslation('ai');
  const isAsking = useAskingAssistant('console');
  return (
    <IconButton
      icon={Sparkles}
      appearance="plain"
      accessibilityLabel={nameWithNotice(t('chat.console'), isAsking)}
      className={classNames(isAsking && notice.noticed)}
      onClick={() => navigation.push('/assistant')}
    />
  );
}

/** The chosen one while it is in the list, else the first. */
function shownItem(
  sections: readonly HostListSection[],
  folded: FoldedSections | null,
  selectedId: string | null,
): HostListItem | null {
  const open = sections.filter(({ id }) => !folded?.has(id));
  for (const { items } of open) {
    const selected = items.find(({ id }) => id === selectedId);
    if (selected) return selected;
  }
  return open[0]?.items[0] ?? null;
}

/** A serial host can only be edited here. */
const open = (target: HostTarget) =>
  targetTerminalProtocol(target) ? openOrResume(target) : editHost(target.host);
