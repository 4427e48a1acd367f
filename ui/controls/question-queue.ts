import type { Unlisten } from '#contract/listen.ts';

/** The question on the screen; it stays, no longer open, until its layer has faded away. */
interface ShownQuestion<Question> {
  question: Question;
  isOpen: boolean;
}

interface Request<Question, Answer> {
  question: Question;
  answer: (answer: Answer | null) => void;
}

/** For questions that any code may ask and one layer shows: one at a time, in their order. Null: no answer. */
export class QuestionQueue<Question, Answer> {
  private waiting: Request<Question, Answer>[] = [];
  private current: Request<Question, Answer> | null = null;
  private latest: ShownQuestion<Question> | null = null;
  private readonly listeners = new Set<() => void>();

  ask(question: Question): Promise<Answer | null> {
    return new Promise((resolve) => {
      this.waiting.push({ question, answer: resolve });
      if (!this.latest) this.showNext();
    });
  }

  answer(answer: Answer | null): void {
    const request = this.current;
    if (!request) return;
    this.current = null;
    this.change({ question: request.question, isOpen: false });
    request.answer(answer);
  }

  /** Called when the layer of the answered question has gone. */
  showNext(): void {
    if (this.current) return;
    this.current = this.waiting.shift() ?? null;
    this.change(this.current && { question: this.current.question, isOpen: true });
  }

  readonly listen = (listener: () => void): Unlisten => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  readonly shown = (): ShownQuestion<Question> | null => this.latest;

  private change(shown: ShownQuestion<Question> | null): void {
    this.latest = shown;
    for (const listener of this.listeners) listener();
  }
}
