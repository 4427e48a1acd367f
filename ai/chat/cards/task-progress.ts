import type { AIChatMessage } from '#ai/chat/timeline/chat-message.ts';
import { textArgument } from '#ai/tools/tool-execution.ts';
import type { AgentTask } from '#contract/ssh/agent-tools.ts';

interface ToolCounts {
  /** As the user calls it. */
  host: string;
  succeeded: number;
  failed: number;
  stopped: number;
}

const countedAs: Record<string, 'succeeded' | 'failed' | 'stopped'> = {
  succeeded: 'succeeded',
  failed: 'failed',
  timed_out: 'failed',
  cancelled: 'stopped',
  rejected: 'stopped',
  interrupted: 'stopped',
};

/** What belongs to the question that was asked last. */
const sinceLastQuestion = (messages: readonly AIChatMessage[]): readonly AIChatMessage[] =>
  messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);

/** The assistant's own list, as it last gave it. */
export function currentTasks(messages: readonly AIChatMessage[]): AgentTask[] {
  const update = sinceLastQuestion(messages).findLast(
    ({ execution }) => execution?.name === 'update_tasks' && execution.state === 'succeeded',
  )?.execution;
  return update?.name === 'update_tasks' && Array.isArray(update.arguments?.tasks)
    ? update.arguments.tasks
    : [];
}

/** What really became of its steps, by the id of the host. */
export function currentTaskToolResults(messages: readonly AIChatMessage[]): Map<string, ToolCounts> {
  const results = new Map<string, ToolCounts>();
  for (const { execution } of sinceLastQuestion(messages)) {
    const id = execution && execution.name !== 'update_tasks' ? textArgument(execution, 'hostId') : '';
    if (!execution || !id) continue;
    const host = textArgument(execution, 'hostName') || id;
    const counts = results.get(id) ?? { host, succeeded: 0, failed: 0, stopped: 0 };
    results.set(id, counts);
    const kind = countedAs[execution.state];
    if (kind) counts[kind]++;
  }
  return results;
}
