import { createObserved } from '#platform/observed.ts';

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
  private readonly latest = createObserved<ShownQuestion<Question> | null>(null);
  readonly listen = this.latest.listen;
  readonly shown = this.latest.get;

  ask(question: Question): Promise<Answer | null> {
    return new Promise((resolve) => {
      this.waiting.push({ question, answer: resolve });
      if (!this.shown()) this.showNext();
    });
  }

  answer(answer: Answer | null): void {
    const request = this.current;
    if (!request) return;
    this.current = null;
    this.latest.set({ question: request.question, isOpen: false });
    request.answer(answer);
  }

  /** Called when the layer of the answered question has gone. */
  showNext(): void {
    if (this.current) return;
    this.current = this.waiting.shift() ?? null;
    this.latest.set(this.current && { question: this.current.question, isOpen: true });
  }
}
