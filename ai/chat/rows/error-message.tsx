import type { AIChatMessage } from '#ai/chat/timeline/chat-message.ts';
import { classifyError } from '#core/errors/classify-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { Text } from '#ui/controls/text.tsx';
import type { ListControl } from './ai-chat-message-list.tsx';
import styles from './error-message.module.css';
import { MessageActions } from './message-actions.tsx';

interface ErrorMessageProps {
  message: AIChatMessage;
  control: ListControl;
}

/** Why a turn has failed. */
export function ErrorMessage({ message: { content }, control }: ErrorMessageProps) {
  const reason = classifyError(new Error(content));
  const text =
    [reason && i18n.t(reason), content].filter(Boolean).join('\n') || i18n.t('errors:ai.requestFailed');
  return (
    <div className={styles.row}>
      <Text className={styles.text}>{text}</Text>
      <MessageActions text={() => text} onInteraction={control.stopFollowing} />
    </div>
  );
}
