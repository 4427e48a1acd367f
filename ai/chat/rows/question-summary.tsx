import { readQuestion } from '#ai/chat/cards/read-question.ts';
import { toolExecutionStateLabel } from '#ai/tools/tool-execution.ts';
import type { ToolExecution } from '#contract/ssh/agent-tools.ts';
import { Text } from '#ui/controls/text.tsx';
import styles from './question-summary.module.css';

/** What the assistant wanted to know, and what the user said. */
export function QuestionSummary({ execution }: { execution: ToolExecution }) {
  const { question, answer } = readQuestion(execution);
  return (
    <div className={styles.summary}>
      <Text className={styles.question}>{question}</Text>
      <Text className={styles.answer}>{answer ?? toolExecutionStateLabel(execution)}</Text>
    </div>
  );
}
