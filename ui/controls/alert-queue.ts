import type { Unlisten } from '../../contract/listen.ts';
import type { Alert, Alerts } from '../../contract/platform.ts';

/** The alert on the screen; it stays, no longer open, until it has faded away. */
export interface ShownAlert {
  alert: Alert<string>;
  isOpen: boolean;
}

interface Request {
  alert: Alert<string>;
  answer: (choice: string | null) => void;
}

/** Alerts come one at a time, in the order in which they were asked for. */
class AlertQueue implements Alerts {
  #waiting: Request[] = [];
  #current: Request | null = null;
  #shown: ShownAlert | null = null;
  readonly #listeners = new Set<() => void>();

  show<Choice extends string>(alert: Alert<Choice>): Promise<Choice | null> {
    return new Promise((resolve) => {
      this.#waiting.push({ alert, answer: (choice) => resolve(choice as Choice | null) });
      if (!this.#shown) this.showNext();
    });
  }

  answer(choice: string | null): void {
    const request = this.#current;
    if (!request) return;
    this.#current = null;
    this.#change({ alert: request.alert, isOpen: false });
    request.answer(choice);
  }

  /** Called when the answered alert has gone. */
  showNext(): void {
    if (this.#current) return;
    this.#current = this.#waiting.shift() ?? null;
    this.#change(this.#current && { alert: this.#current.alert, isOpen: true });
  }

  readonly listen = (listener: () => void): Unlisten => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  readonly shown = (): ShownAlert | null => this.#shown;

  #change(shown: ShownAlert | null): void {
    this.#shown = shown;
    for (const listener of this.#listeners) listener();
  }
}

export const alertQueue = new AlertQueue();
