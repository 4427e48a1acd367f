import { Check, FolderTree } from 'lucide-react';
import { useMemo, useState } from 'react';
import { HostCard } from '#hosts/host-list/host-card.tsx';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { IconTile } from '#ui/controls/icon-tile.tsx';
import { Name } from '#ui/controls/name.tsx';
import { PageLoadingState } from '#ui/controls/page-loading-state.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';
import { SearchField } from '#ui/controls/search-field.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import type { FoldedSections } from '#ui/section-list/section.ts';
import { SectionList } from '#ui/section-list/section-list.tsx';
import styles from './host-picker-list.module.css';
import { type HostPickerTarget, hostPickerSections } from './host-picker-target.ts';

interface HostPickerListProps<Target extends HostPickerTarget> {
  targets: readonly Target[];
  /** Kept by the owner, as is the query. */
  selectedKeys: ReadonlySet<string>;
  query: string;
  onQueryChange: (query: string) => void;
  /** Lists with different ones keep their folded sections apart. */
  scope?: string;
  loading?: boolean;
  autoFocus?: boolean;
  /** Space below the last section. */
  bottomInset?: number;
  ungroupedTitle: string;
  groupSectionTitle: string;
  searchPlaceholder: string;
  loadingLabel: string;
  emptyTitle: string;
  emptyDescription: string;
  /** Given where an instance wants that before it tells its servers. */
  onSignIn?: (() => void) | null | undefined;
  accessibilityLabel: (target: Target, checked: boolean) => string;
  onToggle: (target: Target) => void;
}

/** A searchable list in which the user picks any number of hosts and groups. Fills the room that it gets. */
export function HostPickerList<Target extends HostPickerTarget>({
  targets,
  selectedKeys,
  query,
  onQueryChange,
  scope = 'default',
  loading = false,
  autoFocus = false,
  bottomInset = 24,
  ungroupedTitle,
  groupSectionTitle,
  searchPlaceholder,
  loadingLabel,
  emptyTitle,
  emptyDescription,
  onSignIn,
  accessibilityLabel,
  onToggle,
}: HostPickerListProps<Target>) {
  const { t } = useTranslation('hosts');
  const folded = useFoldedHere(scope);
  const sections = useMemo(
    () => hostPickerSections(targets, query, { groups: groupSectionTitle, ungrouped: ungroupedTitle }),
    [targets, query, groupSectionTitle, ungroupedTitle],
  );

  const content = () => {
    if (loading) return <PageLoadingState label={loadingLabel} />;
    if (sections.length === 0) {
      return (
        <EmptyState
          compact
          title={emptyTitle}
          description={emptyDescription}
          actionLabel={t('status.signIn')}
          onAction={onSignIn ?? undefined}
        />
      );
    }
    return (
      <SectionList sections={sections} folded={query.trim() ? null : folded} keyOf={({ key }) => key}>
        {row}
      </SectionList>
    );
  };

  return (
    <div className={styles.picker}>
      <div className={styles.search}>
        <SearchField
          value={query}
          onChangeText={onQueryChange}
          placeholder={searchPlaceholder}
          autoFocus={autoFocus}
        />
      </div>
      <PageScroll
        contentContainerStyle={{
          maxWidth: 720,
          paddingInline: 16,
          paddingTop: 8,
          paddingBottom: bottomInset,
        }}
      >
        {content()}
      </PageScroll>
    </div>
  );

  function row(target: Target) {
    const isChecked = selectedKeys.has(target.key);
    const label = accessibilityLabel(target, isChecked);
    const toggle = () => onToggle(target);
    if (target.kind === 'group') {
      return <GroupRow target={target} isChecked={isChecked} accessibilityLabel={label} onPress={toggle} />;
    }
    return (
      <HostCard
        host={target.host}
        connectionLabel={target.connectionLabel}
        checked={isChecked}
        accessibilityLabel={label}
        onPress={toggle}
      />
    );
  }
}

interface GroupRowProps {
  target: HostPickerTarget;
  isChecked: boolean;
  accessibilityLabel: string;
  onPress: () => void;
}

const GroupRow = ({ target, isChecked, accessibilityLabel, onPress }: GroupRowProps) => (
  // biome-ignore lint/a11y/useSemanticElements: a native one could not hold the row.
  <button
    type="button"
    role="checkbox"
    aria-checked={isChecked}
    aria-label={accessibilityLabel}
    className={styles.group}
    onClick={onPress}
  >
    <IconTile icon={FolderTree} tone={isChecked ? 'chosen' : 'accent'} />
    <span className={styles.texts}>
      <Name name={target.label} variant="rowName" className={styles.label} />
      <Text lines={1} variant="rowDetail">
        {target.detail}
      </Text>
    </span>
    {isChecked && <Check size={18} className={styles.mark} />}
  </button>
);

/** Forgotten when the list goes. */
function useFoldedHere(scope: string): FoldedSections {
  const [keys, setKeys] = useState<readonly string[]>([]);
  return useMemo(
    () => ({
      has: (id) => keys.includes(`${scope}:${id}`),
      toggle(id) {
        const key = `${scope}:${id}`;
        setKeys(keys.includes(key) ? keys.filter((each) => each !== key) : [...keys, key]);
      },
    }),
    [keys, scope],
  );
}
