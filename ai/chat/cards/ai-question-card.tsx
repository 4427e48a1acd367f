import { Circle, CircleDot } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useAIChat } from '#ai/chat/use-ai-chat.ts';
import type { ToolExecution } from '#contract/ssh/agent-tools.ts';
import { NotesOfKind } from '#core/page-notes.ts';
import { belongsToInputMethod } from '#ui/controls/belongs-to-input-method.ts';
import { Button } from '#ui/controls/button.tsx';
import { TextArea } from '#ui/controls/form-input.tsx';
import { ScrollPart } from '#ui/controls/scroll-part.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useIsSeen } from '#ui/controls/use-is-seen.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './ai-question-card.module.css';
import { readQuestion } from './read-question.ts';

const longestAnswer = 10_000;

interface Answer {
  /** The position of an option; -1 is an answer of the user's own. */
  choice: number | null;
  text: string;
}

/** Not sent yet: it waits while the user looks something up, in the terminal or elsewhere. */
const notes = new NotesOfKind<Answer>('assistant-answers');

/** The assistant waits for an answer. Another question gets a card of its own. */
export function AIQuestionCard({ execution }: { execution: ToolExecution }) {
  const { t } = useTranslation('ai');
  const chat = useAIChat();
  const { executionId } = execution;
  const { question, options } = readQuestion(execution);
  const [first] = useState<Answer>({ choice: options.length ? null : -1, text: '' });
  const [{ choice, text }, setAnswer] = useState(first);
  useEffect(() => {
    notes.read(executionId).then(
      // On a slow line the user may have begun anew.
      (found) => found && setAnswer((now) => (now === first ? found : now)),
      () => {},
    );
  }, [executionId, first]);
  const keep = (next: Answer) => {
    setAnswer(next);
    notes.write(executionId, next);
  };
  const [submitting, setSubmitting] = useState(false);
  const answer = (choice === null ? '' : (options[choice] ?? text)).trim();

  const send = async (words: string | null) => {
    if (submitting || words === '') return;
    setSubmitting(true);
    // Once it has arrived the card goes.
    if (await chat.answerQuestion(executionId, words)) notes.forget(executionId);
    else setSubmitting(false);
  };

  return (
    <section className={styles.card} aria-label={question}>
      <ScrollPart className={styles.body}>
        <Text className={styles.question}>{question}</Text>
        {options.length > 0 && (
          <div role="radiogroup" aria-label={question}>
            {[...options, t('chat.questionOtherAnswer')].map((label, index) => {
              const value = index < options.length ? index : -1;
              const isChosen = value === choice;
              const Mark = isChosen ? CircleDot : Circle;
              return (
                // biome-ignore lint/a11y/useSemanticElements: an answer may be as long as a text.
                <button
                  key={value}
                  type="button"
                  role="radio"
                  aria-checked={isChosen}
                  className={styles.option}
                  disabled={submitting}
                  onClick={() => keep({ choice: value, text })}
                >
                  <Mark size={17} className={styles.mark} />
                  <Text className={styles.label}>{label}</Text>
                </button>
              );
            })}
          </div>
        )}
        {choice === -1 && (
          <TextArea
            // Whoever is writing a message goes on there: here Enter would send what he types next.
            autoFocus={!(document.activeElement as HTMLTextAreaElement | null)?.value}
            className={styles.field}
            aria-label={t('chat.questionCustomAnswer')}
            placeholder={t('chat.questionCustomAnswer')}
            enterKeyHint="send"
            maxLength={longestAnswer}
            disabled={submitting}
            value={text}
            onChange={(event) => keep({ choice, text: event.target.value })}
            onKeyDown={(event) => {
              if (event.key !== 'Enter' || event.shiftKey || belongsToInputMethod(event)) return;
              event.preventDefault();
              void send(answer);
            }}
          />
        )}
      </ScrollPart>
      <Text className={styles.note}>{t('chat.questionNotApproval')}</Text>
      <fieldset className={styles.buttons} aria-disabled={!useIsSeen(true)}>
        <Button
          variant="ghost"
          label={t('chat.questionCancel')}
          disabled={submitting}
          onClick={() => void send(null)}
        />
        <Button
          label={t('chat.questionSubmit')}
          disabled={submitting || !answer}
          onClick={() => void send(answer)}
        />
      </fieldset>
    </section>
  );
}
