import type { SignInReturns } from '#contract/host-services.ts';

export interface AwaitedReturns extends SignInReturns {
  /** True once for each awaited state. */
  take(state: string): boolean;
  forgetAll(): void;
}

/** A sign-in page that has stood open for a day leads nowhere. */
const patience = 24 * 3_600_000;

export function createSignInReturns(): AwaitedReturns {
  const awaited = new Map<string, number>();
  return {
    expectReturn: async (state) => void awaited.set(state, Date.now() + patience),
    forgetReturn: async (state) => void awaited.delete(state),
    take(state) {
      // The account service adds to the state what it needs itself.
      const own = state.split('~', 1)[0] ?? '';
      const until = awaited.get(own) ?? 0;
      awaited.delete(own);
      return until > Date.now();
    },
    forgetAll: () => awaited.clear(),
  };
}
