import type { ReactNode } from 'react';
import { Button } from '#ui/controls/button.tsx';
import { useIsSeen } from '#ui/controls/use-is-seen.ts';
import styles from './terminal-question.module.css';

interface QuestionAnswersProps {
  /** Taps that go on from before the question don't count, however long it has been there. */
  isGrave?: boolean;
  cancelLabel: string;
  onCancel: () => void;
  /** The button that goes on. */
  children: ReactNode;
}

/** They take no tap or key that was meant for what was there before the question. */
export function QuestionAnswers({ isGrave = false, cancelLabel, onCancel, children }: QuestionAnswersProps) {
  return (
    <fieldset className={styles.footer} aria-disabled={!useIsSeen(true)} data-grave={isGrave || undefined}>
      <Button variant="secondary" label={cancelLabel} onClick={onCancel} />
      {children}
    </fieldset>
  );
}
