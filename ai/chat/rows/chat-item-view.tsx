import { memo } from 'react';
import { useChat } from '#ai/chat/use-chat.ts';
import { ToolExecutionCard } from '#ai/tools/tool-execution-card.tsx';
import { classNames } from '#ui/controls/class-names.ts';
import { AnswerPart } from './answer-part.tsx';
import styles from './chat-item-view.module.css';
import type { ChatItem } from './chat-items.ts';
import type { ListControl } from './chat-list.tsx';
import { ErrorMessage } from './error-message.tsx';
import { ProcessHeader } from './process-header.tsx';
import { QuestionSummary } from './question-summary.tsx';
import { UserMessage } from './user-message.tsx';

interface ChatItemViewProps {
  item: ChatItem;
  control: ListControl;
}

export const ChatItemView = memo(function ChatItemView({ item, control }: ChatItemViewProps) {
  if (item.kind === 'process') return <ProcessHeader {...item} control={control} />;
  return (
    <div className={classNames(item.isInProcess && styles.inProcess)}>
      <MessageItem {...item} control={control} />
    </div>
  );
});

type MessageItemProps = ChatItem & { kind: 'message' } & { control: ListControl };

function MessageItem({ message, part, isInProcess, control }: MessageItemProps) {
  const chat = useChat();
  const { id, role, execution } = message;
  if (execution?.name === 'ask_user_question') return <QuestionSummary execution={execution} />;
  if (execution) {
    return (
      <div className={styles.tool}>
        <ToolExecutionCard
          execution={execution}
          compact={isInProcess}
          expanded={control.isOpen(id)}
          onExpandedChange={(isOpen) => control.fold(id, isOpen)}
          onOpenApproval={() => chat.showApproval(execution.executionId)}
          onToggleDetails={control.stopFollowing}
        />
      </div>
    );
  }
  if (role === 'user') return <UserMessage message={message} control={control} />;
  if (role === 'error') return <ErrorMessage message={message} control={control} />;
  return <AnswerPart message={message} part={part} control={control} />;
}
