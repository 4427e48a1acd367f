import type { ReactNode } from 'react';
import { Button } from '#ui/controls/button.tsx';
import { useIsSeen } from '#ui/controls/use-is-seen.ts';
import styles from './terminal-question.module.css';

interface QuestionAnswersProps {
  cancelLabel: string;
  onCancel: () => void;
  /** The button that goes on. */
  children: ReactNode;
}

/** They take no tap or key that was meant for what was there before the question. */
export function QuestionAnswers({ cancelLabel, onCancel, children }: QuestionAnswersProps) {
  return (
    <div className={styles.footer} inert={!useIsSeen(true)}>
      <Button variant="secondary" label={cancelLabel} onClick={onCancel} />
      {children}
    </div>
  );
}
