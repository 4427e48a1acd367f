import { RefreshCw } from 'lucide-react';
import { memo, useEffect, useMemo, useRef } from 'react';
import { Virtualizer } from 'virtua';
import type { SFTPDirectoryListing } from '#contract/ssh/sftp.ts';
import { announce } from '#ui/controls/announce.ts';
import { classNames } from '#ui/controls/class-names.ts';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useAdaptiveLayout } from '#ui/layout/adaptive-layout.ts';
import styles from './file-list.module.css';
import { FileRow, type FileRowHandlers } from './file-row.tsx';
import { ParentDirectoryRow } from './parent-directory-row.tsx';
import { usePullToRefresh } from './use-pull-to-refresh.ts';

interface FileListProps extends FileRowHandlers {
  listing: SFTPDirectoryListing;
  /** Its row stays marked until the folder opens. */
  wantedPath: string;
  showHidden: boolean;
  canRefresh: boolean;
  onOpenPath: (path: string) => void;
  onRefresh: () => void;
}

/** A folder's content. Only the rows near the window are drawn: there may be thousands. */
export const FileList = memo(function FileList({
  listing,
  wantedPath,
  showHidden,
  canRefresh,
  onOpenPath,
  onRefresh,
  ...handlers
}: FileListProps) {
  const { t } = useTranslation('sftp');
  const { isExpanded, horizontalPadding } = useAdaptiveLayout();
  const entries = useMemo(
    () => listing.entries.filter(({ name }) => showHidden || !name.startsWith('.')),
    [listing, showHidden],
  );
  // The app's own drafts come and go with its uploads.
  const hasHidden = listing.entries.some(({ name }) => !name.endsWith('.velmora-draft'));
  const scroller = useRef<HTMLElement>(null);
  const pull = useRef<HTMLDivElement>(null);
  usePullToRefresh(scroller, pull, canRefresh ? onRefresh : null);
  useEffect(() => {
    takeFocus(scroller.current);
    // Else its name says where one is.
    if (document.activeElement !== scroller.current) announce(listing.path);
  }, [listing.path]);

  const rows = useMemo(() => {
    const columns = isExpanded ? 2 : 1;
    const files = Array.from({ length: Math.ceil(entries.length / columns) }, (_, row) =>
      entries.slice(row * columns, (row + 1) * columns),
    );
    return listing.parentPath === undefined ? files : [[], ...files];
  }, [entries, isExpanded, listing]);

  return (
    <section
      ref={scroller}
      aria-label={listing.path}
      tabIndex={-1}
      onScrollEnd={({ currentTarget }) => takeFocus(currentTarget)}
      className={classNames(styles.scroller, isExpanded && styles.cards)}
      style={{ paddingInline: horizontalPadding }}
    >
      <div ref={pull} className={styles.pull} aria-hidden="true">
        <RefreshCw size={20} />
      </div>
      {/* Another folder begins at its top. */}
      <Virtualizer key={listing.path} scrollRef={scroller} data={rows} itemSize={61}>
        {(row, index) =>
          row.length === 0 ? (
            <div key=".." className={classNames(styles.row, styles.first, rows.length === 1 && styles.last)}>
              <ParentDirectoryRow
                path={listing.parentPath ?? '/'}
                isOpening={listing.parentPath === wantedPath}
                onOpen={onOpenPath}
              />
            </div>
          ) : (
            // A row that is pushed aside must not become another file's.
            <div
              key={row[0]?.path}
              className={classNames(
                styles.row,
                index === 0 && styles.first,
                index === rows.length - 1 && styles.last,
              )}
            >
              {row.map((entry) => (
                <FileRow key={entry.path} entry={entry} isOpening={entry.path === wantedPath} {...handlers} />
              ))}
            </div>
          )
        }
      </Virtualizer>
      {entries.length === 0 && (
        <EmptyState
          compact
          title={t(hasHidden ? 'screen.onlyHiddenTitle' : 'screen.emptyTitle')}
          description={t('screen.emptyDescription')}
        />
      )}
    </section>
  );
});

/** The row that had the focus may be gone. Keys go on scrolling the list, and Tab leads to its rows. */
function takeFocus(list: HTMLElement | null): void {
  if (document.activeElement?.contains(list)) list?.focus({ preventScroll: true });
}
