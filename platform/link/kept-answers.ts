/** In characters: how long an answer has to be, and how long all of them may be. */
export const keptFrom = 4096;
const mostKept = 8_388_608;

interface KeptAnswer {
  /** Number of the call. */
  call: number;
  lines: readonly string[];
  size: number;
}

/**
 * The last long answers, so that the next one to a question tells only what has changed. Each end keeps its own, and a call
 * names the one that it can build on. As texts, which nobody changes.
 */
export class KeptAnswers<Question> {
  private readonly answers = new Map<Question, KeptAnswer>();
  private size = 0;

  get(question: Question): KeptAnswer | undefined {
    return this.answers.get(question);
  }

  keep(question: Question, call: number, lines: readonly string[]): void {
    this.forget(question);
    const size = sizeOf(lines);
    this.answers.set(question, { call, lines, size });
    this.size += size;
    for (const oldest of this.answers.keys()) {
      if (this.size <= mostKept) return;
      this.forget(oldest);
    }
  }

  forget(question: Question): void {
    this.size -= this.answers.get(question)?.size ?? 0;
    this.answers.delete(question);
  }
}

export const sizeOf = (lines: readonly string[]): number =>
  lines.reduce((sum, { length }) => sum + length, 0);
