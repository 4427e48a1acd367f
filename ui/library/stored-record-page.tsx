import { type ReactNode, useEffect, useState } from 'react';
import { translateError } from '#core/errors/translate-error.ts';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { NavigationBar } from '#ui/controls/navigation-bar.tsx';
import { PageLoadingState } from '#ui/controls/page-loading-state.tsx';
import { Screen } from '#ui/controls/screen.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';

interface StoredRecordPageProps<Stored> {
  title: string;
  loadingLabel: string;
  failureTitle: string;
  /** What to say when there is no such record. */
  missing?: { title: string; description?: string; actionLabel?: string };
  read: () => Promise<Stored | null>;
  /** Leaves the screen when missing. */
  onBack?: () => void;
  /** Draws the whole page of the record. Read once: later changes elsewhere don't touch what the user has entered. */
  children: (record: Stored) => ReactNode;
}

/** Stands in for the form of a stored record until there is something to edit. */
export function StoredRecordPage<Stored>({
  title,
  loadingLabel,
  failureTitle,
  missing,
  read,
  onBack = navigation.back,
  children,
}: StoredRecordPageProps<Stored>) {
  const { t } = useTranslation('common');
  const [record, setRecord] = useState<Stored | null>();
  const [error, setError] = useState<string | null>(null);
  const [firstRead] = useState(() => read);
  const load = () => firstRead().then(setRecord, (reason) => setError(translateError(reason)));
  // biome-ignore lint/correctness/useExhaustiveDependencies: once; another record gets a page of its own.
  useEffect(() => void load(), []);

  if (record) return children(record);
  const content = () => {
    if (record === null) {
      return (
        missing && (
          <EmptyState
            description=""
            actionLabel={t('actions.back')}
            {...missing}
            onAction={navigation.back}
          />
        )
      );
    }
    if (!error) return <PageLoadingState label={loadingLabel} />;
    const retry = () => {
      setError(null);
      load();
    };
    return (
      <EmptyState
        title={failureTitle}
        description={error}
        actionLabel={t('actions.retry')}
        onAction={retry}
      />
    );
  };
  return (
    <Screen>
      <NavigationBar title={title} contentMaxWidth={680} onBack={onBack} />
      {content()}
    </Screen>
  );
}
