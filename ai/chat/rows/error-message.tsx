import { RotateCcw, Settings } from 'lucide-react';
import type { AIChatMessage } from '#ai/chat/timeline/chat-message.ts';
import { useAIChat, useChatState } from '#ai/chat/use-ai-chat.ts';
import { outputTokensUsed } from '#contract/ssh/agent-events.ts';
import { findReason, type Reason } from '#core/errors/classify-error.ts';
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
  const { key, values } = reasonOf(content ?? '');
  const needsSettings = settingsHelp.test(key) || content?.startsWith(outputTokensUsed);
  const text = [i18n.t(key, values), content].filter(Boolean).join('\n');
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

/** Those about the address, the key or the proxy. */
const settingsHelp =
  /:(connection\.(unauthorized|forbidden|notFound|notSecure|certificate|refused|hostNotFound)|named\..*)$/;

/** By the status, or by what went wrong on the way: the service's own words may say anything. */
function reasonOf(content: string): Reason {
  const [, status, code] =
    /^(?:HTTP (\d{3})|No connection to the model service: ([a-z_]+)): /.exec(content) ?? [];
  if (status === '429') return { key: 'errors:ai.limitReached' };
  const known = status ? { status } : code ? { code } : content.includes('model service') && content;
  return findReason(known) ?? { key: 'errors:ai.requestFailed' };
}
