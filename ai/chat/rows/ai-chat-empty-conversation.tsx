/*
 * Wraps the translated title and description of an empty chat in a styled container, shown while
 * the list has no items.
 */
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';

import styles from './ai-chat-empty-conversation.module.css';

export function AIChatEmptyConversation() {
  const { t } = useTranslation('ai');
  return (
    <div className={styles.middle}>
      <EmptyState title={t('chat.emptyTitle')} description={t('chat.emptyDescription')} />
    </div>
  );
}
