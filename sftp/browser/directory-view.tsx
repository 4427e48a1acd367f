/*
 * Lays out one remote folder from the state it is given and holds no state itself. The path bar
 * and the transfer bar stay on top, with the file list, a failure or a loading notice below. User
 * actions leave through the handlers, and the result comes back as new state.
 */
import { memo } from 'react';
import type { SFTPTransfer } from '#session/sftp-transfer.ts';
import { SFTPTransferActivityBar } from '#sftp/transfers/sftp-transfer-activity-bar.tsx';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { FormMessage } from '#ui/controls/form-message.tsx';
import { PageLoadingState } from '#ui/controls/page-loading-state.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useAdaptiveLayout } from '#ui/layout/adaptive-layout.ts';
import styles from './directory-view.module.css';
import { FileList } from './file-list.tsx';
import type { FileRowHandlers } from './file-row.tsx';
import { PathBar } from './path-bar.tsx';
import type { DirectoryState } from './remote-directory.ts';

/**
 * The row handlers are inherited so that they can travel through to the file list as one rest
 * object, which also holds onOpenPath and onRefresh.
 */
interface DirectoryViewProps extends FileRowHandlers {
  state: DirectoryState;
  transfers: readonly SFTPTransfer[];
  onOpenPath: (path: string) => void;
  onRefresh: () => void;
  onShowTransfers: () => void;
}

/** One folder: where it is, what moves, and what it holds. */
export const DirectoryView = memo(function DirectoryView({
  state: { listing, wantedPath, loading, error, busy, showsHidden },
  transfers,
  onShowTransfers,
  ...handlers
}: DirectoryViewProps) {
  const { t } = useTranslation('sftp');
  const { horizontalPadding } = useAdaptiveLayout();
  // A listing wins over an error: if a reload fails, the old files stay and the error appears
  // above them. Only without a listing does the error fill the page, with a reload button. A busy
  // text is laid out after either, and meanwhile the path bar is disabled and refreshing by pull
  // is off.
  return (
    <div className={styles.view}>
      <div className={styles.top} style={{ paddingInline: horizontalPadding }}>
        <PathBar
          listing={listing}
          isLoading={loading !== null}
          disabled={busy !== null}
          onOpen={handlers.onOpenPath}
          onRefresh={handlers.onRefresh}
        />
        <SFTPTransferActivityBar transfers={transfers} onPress={onShowTransfers} />
        {listing && <FormMessage message={error} />}
      </div>
      {listing ? (
        <FileList
          listing={listing}
          wantedPath={wantedPath}
          showHidden={showsHidden}
          canRefresh={busy === null}
          {...handlers}
        />
      ) : error ? (
        <EmptyState
          title={t('screen.loadFailed')}
          description={error}
          actionLabel={t('screen.reload')}
          onAction={handlers.onRefresh}
        />
      ) : (
        <PageLoadingState label={t('screen.loadingDirectory')} />
      )}
      {busy !== null && (
        <div className={styles.busy}>
          <PageLoadingState label={busy} />
        </div>
      )}
    </div>
  );
});
