/*
 * Turns a problem with a private key into an error that keeps the problem and its detail as fields
 * for callers to tell apart.
 */
import { type FailureName, failureWords } from '#contract/failure.ts';

export class KeyFailure extends Error {
  readonly problem: KeyProblem;
  readonly detail: string;
  /** The problem that has a text of its own. */
  readonly code?: FailureName;

  constructor(problem: KeyProblem, detail = '') {
    // For a `key_` problem the detail stays out of the message; others read "words: detail", or
    // just the words when it is empty.
    super(
      isNamed(problem) ? problem.replaceAll('_', ' ') : failureWords[problem] + (detail && `: ${detail}`),
    );
    this.name = 'KeyFailure';
    this.problem = problem;
    this.detail = detail;
    if (isNamed(problem)) this.code = problem;
  }
}

type NamedProblem = Extract<FailureName, `key_${string}`>;

export type KeyProblem =
  'keyPassphraseRequired' | 'keyPassphraseWrong' | 'keyUnreadable' | 'keyUnsupported' | NamedProblem;

const isNamed = (problem: KeyProblem): problem is NamedProblem => problem.startsWith('key_');
