import type { ApprovalPolicy } from '#contract/ssh/agent.ts';
import type { ApprovalReview } from '#contract/ssh/agent-tools.ts';
import type { AgentHosts } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import type { Step } from '#modules/velmora-ssh/agent/tools/tool.ts';
import { unlessAborted } from '#modules/velmora-ssh/connection/deadline.ts';
import { createLimit } from '#modules/velmora-ssh/limit.ts';
import { decide } from './decide.ts';
import { type Reviewer, reviewStep } from './review-step.ts';
import { plainName, type UserWords } from './user-words.ts';

/** Decides about the steps of one agent session, and waits for the user where it must. */
export interface Approvals {
  judge(wish: Wish, signal: AbortSignal): Promise<Verdict>;
  /** One question at a time: another one must not slip under the user's finger. Null when he declines. */
  ask(id: string, show: () => void, signal: AbortSignal): Promise<string | null>;
  isAsking(): boolean;
  /** Throws when nothing waits for it. */
  answer(id: string, answer: string | null): void;
}

/** The answer to "Always approve". */
export const always = 'always';

export interface Wish {
  attemptId: string;
  tool: string;
  step: Step;
  /** Of the prompt; the host's own goes first. */
  policy: ApprovalPolicy;
  words: UserWords;
  hosts: AgentHosts;
  reviewer: Reviewer | null;
  /** Resolves when it is its turn to ask. */
  mayAsk(): Promise<void>;
  report(state: 'reviewing' | 'awaiting_approval', review?: ApprovalReview): void;
}

/** What a decision is about. */
export const attemptId = (executionId: string, attempt = 1): string => `${executionId} ${attempt}`;

export type Verdict = 'run' | 'rejected' | 'needs_revision';

export function createApprovals(): Approvals {
  const waiting = new Map<string, (answer: string | null) => void>();
  const oneByOne = createLimit(1);
  /** The commands approved for good, with the level that each had: it may have come to do something worse. */
  const remembered = new Set<string>();
  const changedMachines = new Set<string>();

  const approvals: Approvals = {
    async judge(wish, signal) {
      const { step, words, report } = wish;
      const { host, risk } = step;
      if (!risk) return 'run';
      const { command } = step.arguments as { command?: string };
      const known = host && command && [host.machine, host.id, risk.level, command].join('\n');
      if (known && remembered.has(known)) return 'run';
      const decision = decide(host?.policy ?? wish.policy, risk, {
        words,
        isHostWanted: !host || wish.hosts.isWanted(host, words),
        isHostChanged: host !== undefined && changedMachines.has(host.machine),
        isHearsay: Boolean(step.told?.reason),
      });
      const run = (): Verdict => {
        if (host && risk.level !== 'reads') {
          changedMachines.add(host.machine);
          // What the user has approved for good may do something else from now on.
          for (const each of remembered) if (each.startsWith(`${host.machine}\n`)) remembered.delete(each);
        }
        return 'run';
      };
      if (decision === 'run') return run();

      if (decision === 'review' && wish.reviewer) {
        report('reviewing', { status: 'reviewing' });
        // Nothing that comes from a server: it could speak to the reviewer there.
        const { touched, screen, ...given } = step.arguments as Record<string, unknown>;
        const input = { ...given, ...step.edit };
        const seen = { tool: wish.tool, ...(host && { host: plainName(host.name) }), input };
        const review = await reviewStep(wish.reviewer, words.texts, seen, signal);
        report('reviewing', review);
        if (review.status === 'approved') return run();
        if (review.status === 'denied') return 'rejected';
        if (review.status === 'revised') return 'needs_revision';
      }
      await wish.mayAsk();
      const answer = await approvals.ask(wish.attemptId, () => report('awaiting_approval'), signal);
      if (answer === null) return 'rejected';
      if (answer === always && known) remembered.add(known);
      step.told?.allow();
      return 'run';
    },
    ask: (id, show, signal) =>
      oneByOne(async () => {
        signal.throwIfAborted();
        const { promise, resolve } = Promise.withResolvers<string | null>();
        waiting.set(id, resolve);
        show();
        try {
          return await unlessAborted(signal, promise);
        } finally {
          waiting.delete(id);
        }
      }),
    isAsking: () => waiting.size > 0,
    answer(id, answer) {
      const resolve = waiting.get(id);
      if (!resolve) throw new Error('This step no longer waits for an answer.');
      waiting.delete(id);
      resolve(answer);
    },
  };
  return approvals;
}
