import { failureWords } from '#contract/failure.ts';

export class KeyFailure extends Error {
  readonly problem: KeyProblem;
  readonly detail: string;

  constructor(problem: KeyProblem, detail = '') {
    super(failureWords[problem] + (detail && `: ${detail}`));
    this.name = 'KeyFailure';
    this.problem = problem;
    this.detail = detail;
  }
}

export type KeyProblem = 'keyPassphraseRequired' | 'keyPassphraseWrong' | 'keyUnreadable' | 'keyUnsupported';
