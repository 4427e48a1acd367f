import { type ChatState, chatProfile, usedTokens } from '#ai/chat/chat-state.ts';

/** How full the model's context is, from 0 on; null where nobody knows. */
export function contextShare(state: ChatState): number | null {
  const window = chatProfile(state)?.contextWindow ?? 0;
  return state.usage && window > 0 ? usedTokens(state) / window : null;
}

export const asPercent = (share: number): number => Math.min(100, Math.max(0, Math.round(share * 100)));
