import type { ReactNode } from 'react';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { PageLoadingState } from '#ui/controls/page-loading-state.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { AssetStatus } from './asset-status.tsx';
import type { LibraryData } from './use-library-data.ts';

interface LibraryContentProps<Data> {
  library: LibraryData<Data>;
  loadingLabel?: string;
  failureTitle: string;
  /** Draws what was loaded. */
  children: (data: Data) => ReactNode;
}

/** A list that can't be loaded says so: it must never look as if everything were gone. */
export function LibraryContent<Data>({
  library: { data, error, retry },
  loadingLabel,
  failureTitle,
  children,
}: LibraryContentProps<Data>) {
  const { t } = useTranslation('common');
  if (data !== null) {
    return (
      <>
        {error && <AssetStatus error={error} onRetry={retry} />}
        {children(data)}
      </>
    );
  }
  if (!error) return <PageLoadingState label={loadingLabel ?? t('loading')} />;
  return (
    <EmptyState title={failureTitle} description={error} actionLabel={t('actions.retry')} onAction={retry} />
  );
}
