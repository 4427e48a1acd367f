/*
 * Draws one part of an assistant message: its Markdown, with the reasoning above the first part,
 * and the note of a cut-off answer and the actions below the last. The parts of a long answer
 * share one `message`, so the flags in `part` keep these extras from appearing more than once. The
 * actions wait until streaming is over and take the whole answer, not just this part.
 */
import type { AIChatMessage } from '#ai/chat/timeline/chat-message.ts';
import { Markdown } from '#ai/markdown/markdown.tsx';
import { markdownPlainText } from '#ai/markdown/markdown-plain-text.ts';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import type { ListControl } from './ai-chat-message-list.tsx';
import styles from './answer-part.module.css';
import type { ChatItem } from './chat-items.ts';
import { MessageActions } from './message-actions.tsx';
import { ReasoningDisclosure } from './reasoning-disclosure.tsx';

interface AnswerPartProps {
  message: AIChatMessage;
  part: (ChatItem & { kind: 'message' })['part'];
  control: ListControl;
}

/** What the assistant says, or a part of it. */
export function AnswerPart({ message, part, control }: AnswerPartProps) {
  const { t } = useTranslation('ai');
  const { id, content, reasoningText, isCutOff, streaming = false } = message;
  // Keeps the fold of the thoughts apart from one stored under the message's own id: `a1` gives
  // `reasoning:a1`.
  const reasoningId = `reasoning:${id}`;
  return (
    <div className={styles.part}>
      {part.isFirst && reasoningText && (
        <ReasoningDisclosure
          text={reasoningText}
          streaming={streaming}
          isOpen={control.isOpen(reasoningId)}
          onToggle={(isOpen) => control.fold(reasoningId, isOpen)}
        />
      )}
      {part.text && <Markdown text={part.text} streaming={streaming && part.isLast} />}
      {part.isLast && isCutOff && <Text className={styles.end}>{t('chat.process.stopped')}</Text>}
      {part.isLast && content && !streaming && <MessageActions text={() => markdownPlainText(content)} />}
    </div>
  );
}
