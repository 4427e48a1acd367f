/** Drawing more often would cost time and show nothing more. In milliseconds. */
const timeBetweenDrawings = 80;

/** Gathers the pieces in which an answer arrives, often hundreds a second, to show several at once. */
export class AnswerParts {
  private readonly show: (text: string, reasoning: string) => void;
  private waiting = { text: '', reasoning: '' };
  private timer: ReturnType<typeof setTimeout> | undefined;
  private shownAt = 0;

  constructor(show: (text: string, reasoning: string) => void) {
    this.show = show;
  }

  add(kind: 'text' | 'reasoning', part: string): void {
    this.waiting[kind] += part;
    const rest = this.shownAt + timeBetweenDrawings - performance.now();
    if (rest <= 0) this.flush();
    else this.timer ??= setTimeout(() => this.flush(), rest);
  }

  /** Before anything else of the answer is shown. */
  flush(): void {
    const { text, reasoning } = this.waiting;
    this.drop();
    if (!text && !reasoning) return;
    this.shownAt = performance.now();
    this.show(text, reasoning);
  }

  drop(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.waiting = { text: '', reasoning: '' };
  }
}
