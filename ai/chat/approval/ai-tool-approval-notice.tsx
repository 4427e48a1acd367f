import { ChevronRight } from 'lucide-react';
import { collectPendingApprovals } from '#ai/chat/chat-state.ts';
import { useAIChat, useChatState } from '#ai/chat/use-ai-chat.ts';
import { targetOf, toolExecutionDisplayName } from '#ai/tools/tool-execution.ts';
import { ToolExecutionIcon } from '#ai/tools/tool-execution-icon.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './ai-tool-approval-notice.module.css';

/** Stays above the composer while a step waits for the user. */
export function AIToolApprovalNotice() {
  const { t } = useTranslation('ai');
  const chat = useAIChat();
  const messages = useChatState((state) => state.messages);
  const isEditing = useChatState(({ editing }) => editing !== null);
  const [first, ...others] = collectPendingApprovals({ messages });
  if (!first || isEditing) return null;
  const detail = [toolExecutionDisplayName(first), targetOf(first)].filter(Boolean).join(' · ');
  return (
    <button
      type="button"
      className={styles.notice}
      aria-label={t('tools.awaitingCount', { count: others.length + 1 })}
      onClick={() => chat.showApproval(first.executionId)}
    >
      <span className={styles.badge}>
        <ToolExecutionIcon execution={first} size={17} />
      </span>
      <span className={styles.texts}>
        <Text className={styles.title}>{t('tools.confirmationRequired')}</Text>
        <Text lines={1} className={styles.detail}>
          {others.length > 0 ? t('tools.more', { detail, count: others.length }) : detail}
        </Text>
      </span>
      <span className={styles.view}>
        {t('tools.view')}
        <ChevronRight size={15} />
      </span>
    </button>
  );
}
