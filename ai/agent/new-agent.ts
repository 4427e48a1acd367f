import type { AgentStartRequest } from '#contract/ssh/agent.ts';

type Without<Name extends string, Type> = Type extends unknown ? Omit<Type, Name> : never;

/** What a page says of the agent that it wants. */
export type NewAgent = Without<'initialConversation' | 'settings', AgentStartRequest>;
