import type { AIChatMessage } from '#ai/chat/timeline/chat-message.ts';
import { useAIChat, useChatState } from '#ai/chat/use-ai-chat.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { Text } from '#ui/controls/text.tsx';
import { toast } from '#ui/controls/toast.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { MessageActions } from './message-actions.tsx';
import styles from './user-message.module.css';

interface UserMessageProps {
  message: AIChatMessage;
}

/** A question, at the end of the line. */
export function UserMessage({ message }: UserMessageProps) {
  const { t } = useTranslation('ai');
  const chat = useAIChat();
  const busy = useChatState((state) => state.busy);
  const isQueued = message.status === 'queued';
  const remove = () =>
    chat
      .deleteQueued(message)
      .catch((error) =>
        toast.error(i18n.t('ai:chat.queueOperationFailed'), { description: translateError(error) }),
      );
  return (
    <div className={styles.row}>
      <div className={styles.bubble}>
        {isQueued && <Text className={styles.queued}>{t('chat.queued')}</Text>}
        <Text className={styles.text}>{message.content}</Text>
      </div>
      <MessageActions
        text={() => message.content}
        edit={{
          label: t(isQueued ? 'chat.editQueuedMessage' : 'chat.editMessage'),
          disabled: busy && !isQueued,
          onPress: () => chat.edit(message),
        }}
        onDelete={isQueued ? () => void remove() : undefined}
      />
    </div>
  );
}
