import type { Alert, Alerts } from '#contract/platform.ts';
import { QuestionQueue } from './question-queue.ts';

class AlertQueue extends QuestionQueue<Alert<string>, string> implements Alerts {
  show<Choice extends string>(alert: Alert<Choice>): Promise<Choice | null> {
    return this.ask(alert) as Promise<Choice | null>;
  }
}

/** What `AlertDialog` shows. */
export const alertQueue = new AlertQueue();
