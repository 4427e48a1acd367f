import type { AgentProfile } from '#contract/ssh/agent.ts';
import type { AgentEvent } from '#contract/ssh/agent-events.ts';
import type { ToolRun } from '#contract/ssh/agent-tools.ts';
import type { Conversation, FixedTokens } from './conversation/conversation.ts';
import { foldConversation, TooShortToFold } from './conversation/fold-conversation.ts';

/** The chat is locked meanwhile, and nobody can cancel it there. */
const timeMs = 180_000;

export interface Compaction {
  executionId: string;
  profile: AgentProfile;
  fixed: FixedTokens;
  /** Nothing else is under way. */
  isFree: boolean;
}

/** Folds the conversation because the user wants it, and shows that as a run of its own. */
export async function compactByUser(
  conversation: Conversation,
  { executionId, profile, fixed, isFree }: Compaction,
  signal: AbortSignal,
  emit: (event: AgentEvent) => void,
): Promise<void> {
  const start = performance.now();
  const beforeTokens = conversation.contextTokens();
  const report = (changes: Partial<ToolRun<'conversation_compact'>>) => {
    const execution: ToolRun<'conversation_compact'> = {
      executionId,
      name: 'conversation_compact',
      state: 'running',
      arguments: { beforeTokens },
      ...changes,
    };
    conversation.putRun(execution);
    emit({ type: 'tool_execution', execution });
  };
  const result = (output: string, exitCode: number) => ({
    result: { output, exitCode, durationMs: Math.round(performance.now() - start) },
  });
  if (!isFree) return report({ state: 'failed', ...result('AI conversation is busy', 1) });

  const limit = AbortSignal.timeout(timeMs);
  const either = AbortSignal.any([signal, limit]);
  try {
    const { record } = conversation;
    report({});
    await foldConversation(record, profile, profile.maxRetries, profile.contextWindow, either);
    conversation.countAnew(fixed);
    const afterTokens = conversation.contextTokens();
    report({ state: 'succeeded', arguments: { beforeTokens, afterTokens }, ...result('', 0) });
  } catch (error) {
    if (signal.aborted) return report({ state: 'cancelled' });
    const words =
      error instanceof TooShortToFold ? 'conversation is too short to compact' : (error as Error).message;
    report({ state: 'failed', ...result(limit.aborted ? 'The compaction timed out.' : words, 1) });
  }
}
