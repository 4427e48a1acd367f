import { translateError } from '#core/errors/translate-error.ts';

interface PollingOptions<Answer> {
  /** Polls may leave out what seldom changes. Only the timer's looks are polls, and not all of them. */
  read: (isPoll: boolean) => Promise<Answer>;
  /** Milliseconds until the next look; null: none by itself. */
  pause: (answer: Answer | null) => number | null;
  onAnswer: (answer: Answer) => void;
  /** In the user's words. */
  onFailure: (reason: string) => void;
}

/** Polls in a row. Then all is read again. */
const mostPolls = 5;

/** Looks at a server again and again, never twice at a time, so that a slow one isn't asked more than it can answer. */
export class Polling<Answer> {
  private readonly options: PollingOptions<Answer>;
  private answer: Answer | null = null;
  private running: Promise<void> | null = null;
  private waiting: Promise<void> | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private isStopped = false;
  private polls = 0;

  constructor(options: PollingOptions<Answer>) {
    this.options = options;
  }

  /** Resolves after a look that began later than this call: one that runs already may miss what was just changed. */
  refresh(): Promise<void> {
    this.waiting ??= (this.running ?? Promise.resolve()).then(() => {
      this.waiting = null;
      return this.look(false);
    });
    return this.waiting;
  }

  /** What is still on its way is dropped. */
  stop(): void {
    this.isStopped = true;
    clearTimeout(this.timer);
  }

  private look(isPoll: boolean): Promise<void> {
    if (this.isStopped) return Promise.resolve();
    clearTimeout(this.timer);
    this.polls = isPoll ? this.polls + 1 : 0;
    this.running = this.readOnce(isPoll).finally(() => {
      this.running = null;
      const pause = this.options.pause(this.answer);
      if (this.isStopped || pause === null) return;
      this.timer = setTimeout(() => void this.look(this.polls < mostPolls), pause);
    });
    return this.running;
  }

  private async readOnce(isPoll: boolean): Promise<void> {
    const { read, onAnswer, onFailure } = this.options;
    try {
      const answer = await read(isPoll);
      if (this.isStopped) return;
      this.answer = answer;
      onAnswer(answer);
    } catch (error) {
      if (!this.isStopped) onFailure(translateError(error));
    }
  }
}
