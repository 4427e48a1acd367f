import { RotateCcw, Settings } from 'lucide-react';
import type { AIChatMessage } from '#ai/chat/timeline/chat-message.ts';
import { useAIChat, useChatState } from '#ai/chat/use-ai-chat.ts';
import { outputTokensUsed } from '#contract/ssh/agent-events.ts';
import { classifyError } from '#core/errors/classify-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import styles from './error-message.module.css';
import { Action, MessageActions } from './message-actions.tsx';

interface ErrorMessageProps {
  message: AIChatMessage;
}

/** Why a turn has failed, and what may help. */
export function ErrorMessage({ message: { id, content } }: ErrorMessageProps) {
  const { t } = useTranslation('ai');
  const chat = useAIChat();
  const isLast = useChatState(({ busy, messages }) => !busy && messages.at(-1)?.id === id);
  const reason = classifyError(new Error(content));
  const needsSettings = reason === 'errors:connection.unauthorized' || content?.startsWith(outputTokensUsed);
  const text =
    [reason && i18n.t(reason), content].filter(Boolean).join('\n') || i18n.t('errors:ai.requestFailed');
  return (
    <div className={styles.row}>
      <Text className={styles.text}>{text}</Text>
      <MessageActions text={() => text}>
        {isLast && (
          <Action icon={RotateCcw} label={t('chat.tryAgain')} onPress={() => void chat.tryAgain()} />
        )}
        {isLast && needsSettings && (
          <Action icon={Settings} label={t('chat.settings')} onPress={() => navigation.push('/ai')} />
        )}
      </MessageActions>
    </div>
  );
}
