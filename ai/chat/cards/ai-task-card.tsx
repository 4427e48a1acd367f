import { ChevronDown, ChevronUp } from 'lucide-react';
import { useMemo, useState } from 'react';
import { useChatState } from '#ai/chat/use-ai-chat.ts';
import type { AgentTask } from '#contract/ssh/agent-tools.ts';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './ai-task-card.module.css';
import { currentTasks, currentTaskToolResults } from './task-progress.ts';

/** How far the assistant says that it is, beside what its steps have really done. */
export function AITaskCard() {
  const { t } = useTranslation('ai');
  const messages = useChatState((state) => state.messages);
  const tasks = useMemo(() => currentTasks(messages), [messages]);
  const [isOpen, setIsOpen] = useState(false);
  if (tasks.length === 0) return null;
  const done = tasks.filter(({ status }) => status === 'completed').length;
  const Chevron = isOpen ? ChevronDown : ChevronUp;
  return (
    <section className={styles.card}>
      <button
        type="button"
        className={styles.header}
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        {t('chat.taskProgress')} {done}/{tasks.length}
        <Chevron size={15} />
      </button>
      {isOpen && (
        <div className={styles.details}>
          {tasks.map((task, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the list comes whole each time.
            <Text key={index} className={styles.task}>
              {taskWords(task)}
            </Text>
          ))}
          {[...currentTaskToolResults(messages)].map(([id, { host, ...counts }]) => (
            <Text key={id} className={styles.note}>
              {host} · {t('chat.hostToolSummary', counts)}
            </Text>
          ))}
          <Text className={styles.note}>{t('chat.taskProgressHint')}</Text>
        </div>
      )}
    </section>
  );

  function taskWords(task: AgentTask): string {
    const outcome = task.status === 'completed' && task.outcome;
    return [t(`chat.taskStates.${task.status}`), task.content, outcome && t(`chat.taskOutcomes.${outcome}`)]
      .filter(Boolean)
      .join(' · ');
  }
}
