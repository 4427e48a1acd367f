/*
 * Shows below the messages that work goes on, and what failed: the context, the storing or the
 * request. Each notice depends on its own value, so several can stand together. The activity line
 * needs a busy chat whose current turn is waiting or running; outside the detailed level the last
 * message must also be an answer with text.
 */
import { useSyncExternalStore } from 'react';
import type { AIChatMessage } from '#ai/chat/timeline/chat-message.ts';
import type { ChatActivity } from '#ai/chat/timeline/chat-timeline.ts';
import { useChatState } from '#ai/chat/use-ai-chat.ts';
import { unstoredConversations } from '#ai/conversations/unstored-conversations.ts';
import { Spinner } from '#ui/controls/spinner.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './chat-footer.module.css';
import { currentProcessStatus } from './chat-rows.ts';

/** Below the last message: what goes on, and what went wrong outside of the conversation. */
export function ChatFooter() {
  const { t } = useTranslation('ai');
  const error = useChatState((state) => state.error);
  const contextError = useChatState((state) => state.contextError);
  const conversationId = useChatState((state) => state.conversationId);
  // This store lives outside the chat state. React compares what `get` returns, so it has to be
  // the same object until something changes, or the footer would render without end.
  const unstored = useSyncExternalStore(unstoredConversations.listen, unstoredConversations.get);
  const unstoredReason = unstored[conversationId ?? ''];
  // In the other levels the folded turn tells, as long as no answer stands below it.
  const isWorking = useChatState(
    ({ settings, messages, busy }) =>
      busy &&
      (settings?.displayLevel === 'detailed' || answers(messages.at(-1))) &&
      /^(waiting|running)$/.test(currentProcessStatus(messages, busy)),
  );
  return (
    <>
      {isWorking && <ActivityLine />}
      {contextError && (
        <div className={styles.warning}>
          <Text className={styles.title}>{t('chat.contextUnavailable')}</Text>
          <Text className={styles.reason}>{contextError}</Text>
        </div>
      )}
      {unstoredReason && (
        <div className={styles.warning} role="status">
          <Text className={styles.title}>{t('chat.unstored')}</Text>
          <Text className={styles.reason}>{unstoredReason}</Text>
        </div>
      )}
      {error && (
        <div className={styles.error} role="alert">
          <Text className={styles.title}>{t('chat.requestFailed')}</Text>
          <Text className={styles.reason}>{error}</Text>
        </div>
      )}
    </>
  );
}

/**
 * A tool run, an error, an assistant message still without text and an empty conversation all
 * count as no answer.
 */
const answers = (message: AIChatMessage | undefined): boolean =>
  message?.role === 'assistant' && message.content !== '';

export function ActivityLine() {
  const { t } = useTranslation('ai');
  const activity: ChatActivity = useChatState((state) => state.activity) ?? { name: 'thinking' };
  // Only a retry has numbers to fill in: the second attempt of five gives `{ attempt: 2, max: 5
  // }`, any other activity an empty object.
  const values = activity.name === 'retrying' ? { attempt: activity.attempt, max: activity.max } : {};
  return (
    <div className={styles.activity}>
      <Spinner size={14} />
      <Text className={styles.status}>{t(`chat.status.${activity.name}`, values)}</Text>
    </div>
  );
}
