import { ChevronDown, ChevronUp } from 'lucide-react';
import { useChatState } from '#ai/chat/use-ai-chat.ts';
import { toolExecutionStateLabel } from '#ai/tools/tool-execution.ts';
import { Spinner } from '#ui/controls/spinner.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import type { ListControl } from './ai-chat-message-list.tsx';
import { ActivityLine } from './chat-footer.tsx';
import type { AIChatProcessRow } from './chat-rows.ts';
import styles from './process-header.module.css';

interface ProcessHeaderProps {
  row: AIChatProcessRow;
  isOpen: boolean;
  control: ListControl;
}

/** What the assistant does for a question: one line that unfolds. */
export function ProcessHeader({ row, isOpen, control }: ProcessHeaderProps) {
  const { t } = useTranslation('ai');
  const level = useChatState(({ settings }) => settings?.displayLevel);
  const activity = useChatState((state) => state.activity);
  const { id, status, toolCount, isToldBelow, items } = row;
  const isActive = status === 'waiting' || status === 'running';
  const preview = level === 'standard' && !isOpen ? row.preview : '';
  const last = items.findLast(({ execution }) => execution)?.execution;
  // The answer is complete, and what it was about may not be. Steps before it may well have been done.
  const isLeftOpen = status === 'completed' && last?.state === 'rejected';
  const rejected = isLeftOpen ? items.filter(({ execution }) => execution?.state === 'rejected').length : 0;
  const isPartlyDone = rejected > 0 && rejected < toolCount;
  const label = isPartlyDone
    ? t('chat.process.partlyRejected', { total: toolCount, rejected })
    : isLeftOpen
      ? toolExecutionStateLabel(last)
      : t(`chat.process.${status}`);
  const Chevron = isOpen ? ChevronUp : ChevronDown;
  return (
    <div>
      <button
        type="button"
        className={styles.header}
        aria-expanded={items.length > 0 ? isOpen : undefined}
        disabled={items.length === 0}
        onClick={() => control.fold(id, !isOpen)}
      >
        {isActive && <Spinner size={14} className={styles.spinner} />}
        {!isToldBelow && <span>{label}</span>}
        <Text lines={1} className={styles.count}>
          {toolCount > 0 && !isPartlyDone && t('chat.process.toolCount', { count: toolCount })}
        </Text>
        {items.length > 0 && <Chevron size={15} />}
      </button>
      {isActive && (activity?.name === 'retrying' || activity?.name === 'cancelling') ? (
        <ActivityLine />
      ) : (
        isActive &&
        preview && (
          <Text lines={1} className={styles.preview}>
            {preview}
          </Text>
        )
      )}
    </div>
  );
}
