/*
 * Holds a server's questions open until the user answers or cancels, or the connect ends. `ask`
 * files a promise under a new id and sends that id out with the event; `respond` and `cancel`
 * bring it back and settle the promise through the shared map.
 */
import { randomUUID } from 'node:crypto';
import type { ServerQuestions, SessionEvents } from '#contract/ssh/session.ts';
import { cancelled } from './connection/connect-failure.ts';
import { unlessAborted } from './connection/deadline.ts';

/** Questions of servers that wait for the user. */
export interface Challenges {
  /** Rejects when the user cancels or the connect that asks has ended. */
  ask(requestId: string, request: ServerQuestions, signal: AbortSignal): Promise<string[]>;
  respond(challengeId: string, answers: string[]): void;
  cancel(challengeId: string): void;
}

export function createChallenges(emit: (event: SessionEvents['onChallenge']) => void): Challenges {
  const open = new Map<
    string,
    { count: number; answer(answers: string[]): void; refuse(error: unknown): void }
  >();
  return {
    async ask(requestId, payload, signal) {
      const challengeId = randomUUID();
      const { promise, resolve, reject } = Promise.withResolvers<string[]>();
      // Filed before the event goes out, so a listener that responds at once finds it.
      open.set(challengeId, { count: payload.questions.length, answer: resolve, refuse: reject });
      emit({ type: 'keyboardInteractive', requestId, challengeId, payload });
      try {
        return await unlessAborted(signal, promise);
      } finally {
        // However the wait ends, a later `respond` throws and a later `cancel` does nothing.
        open.delete(challengeId);
      }
    },
    respond(challengeId, answers) {
      const challenge = open.get(challengeId);
      if (!challenge) throw new Error('This question is no longer open.');
      // A wrong count leaves the question open for another try.
      if (answers.length !== challenge.count) throw new Error('Each question needs one answer.');
      challenge.answer(answers);
    },
    cancel(challengeId) {
      open.get(challengeId)?.refuse(cancelled());
    },
  };
}
