import { sharedState } from '#platform/shared-state.ts';

/** By the id of each conversation that can't be stored at the moment: why, in the user's words. */
export const unstoredConversations = sharedState<Readonly<Record<string, string>>>(
  'ai/unstored-conversations',
  {},
);
