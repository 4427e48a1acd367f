import type { AgentStartRequest } from '#contract/ssh/agent.ts';

type Without<Name extends string, Type> = Type extends unknown ? Omit<Type, Name> : never;

/** What a page says of the agent that it wants. */
export type NewAgent = Without<'initialConversation' | 'settings', AgentStartRequest>;

/** Where the conversation stands that an agent goes on with. */
export interface EarlierWords {
  /** The agent that had it until now: the last words may not be stored yet. */
  agentId: string | null;
  conversationId: string | null;
}
