import type { LiveAgentSession } from '#contract/ssh/agent.ts';
import { sharedState } from '#platform/shared-state.ts';

/** Assistants that can't go on without the user, wherever he is now. */
export const askingAssistants = sharedState<readonly LiveAgentSession[]>('assistant/asking', []);

/** The session that shows the key of a server which the console's assistant wants to work on: the user must decide about it. */
export const assistantHostKey = sharedState<string | null>('assistant/host-key', null);
