import { EmptyState } from '#ui/controls/empty-state.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';

/** In place of the form of a group that was deleted elsewhere. */
export function MissingGroup({ message }: { message: string }) {
  const { t } = useTranslation('common');
  return (
    <EmptyState title={message} description="" actionLabel={t('actions.back')} onAction={navigation.back} />
  );
}
