/*
 * Shows the translated title and description of an empty chat, with no container around them.
 */
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';

export function EmptyConversation() {
  const { t } = useTranslation('ai');
  return <EmptyState title={t('chat.emptyTitle')} description={t('chat.emptyDescription')} />;
}
