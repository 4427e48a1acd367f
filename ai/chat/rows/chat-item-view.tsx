/*
 * Chooses how an item of the conversation is drawn. A process item becomes the header of its turn.
 * A message is judged by its execution first and by its role second, and what is left over is
 * drawn as an answer. Folds go through the `control` handed down, while approvals and the ending
 * of a run go to the chat.
 */
import { memo } from 'react';
import { useAIChat } from '#ai/chat/use-ai-chat.ts';
import { ToolExecutionCard } from '#ai/tools/tool-execution-card.tsx';
import { classNames } from '#ui/controls/class-names.ts';
import type { ListControl } from './ai-chat-message-list.tsx';
import { AnswerPart } from './answer-part.tsx';
import styles from './chat-item-view.module.css';
import type { ChatItem } from './chat-items.ts';
import { ErrorMessage } from './error-message.tsx';
import { ProcessHeader } from './process-header.tsx';
import { QuestionSummary } from './question-summary.tsx';
import { UserMessage } from './user-message.tsx';

interface ChatItemViewProps {
  item: ChatItem;
  control: ListControl;
}

/**
 * The memo skips an item when the list renders again with the same `item` and `control`. Both are
 * replaced when a fold changes, so the items then draw anew.
 */
export const ChatItemView = memo(function ChatItemView({ item, control }: ChatItemViewProps) {
  if (item.kind === 'process') return <ProcessHeader {...item} control={control} />;
  return (
    <div className={classNames(item.isInProcess && styles.inProcess)}>
      <AIChatMessageBubble {...item} control={control} />
    </div>
  );
});

type AIChatMessageBubbleProps = ChatItem & { kind: 'message' } & { control: ListControl };

function AIChatMessageBubble({ message, part, isInProcess, control }: AIChatMessageBubbleProps) {
  const chat = useAIChat();
  const { id, role, execution } = message;
  // A question to the user is an execution, too, so it has to be caught before the general branch
  // draws it as a tool card.
  if (execution?.name === 'ask_user_question') return <QuestionSummary execution={execution} />;
  if (execution) {
    return (
      <div className={styles.tool}>
        <ToolExecutionCard
          execution={execution}
          compact={isInProcess}
          expanded={control.isOpen(id)}
          onExpandedChange={(isOpen) => control.fold(id, isOpen)}
          onOpenApproval={() => {
            // Following starts first, so the end stays in sight if the approval then changes the
            // list's height.
            control.follow();
            chat.showApproval(execution.executionId);
          }}
          onEnd={() => chat.endRun(execution.executionId)}
        />
      </div>
    );
  }
  if (role === 'user') return <UserMessage message={message} />;
  if (role === 'error') return <ErrorMessage message={message} />;
  return <AnswerPart message={message} part={part} control={control} />;
}
