import { randomUUID } from 'node:crypto';
import type { AgentStartRequest } from '#contract/ssh/agent.ts';
import type { AIConversation, MessageRecord } from '#contract/ssh/agent-conversation.ts';

/** The record that a session begins with: the app's own one, or an empty one. */
export function takeUpConversation(request: AgentStartRequest): AIConversation {
  const given = request.initialConversation;
  const scope = {
    scopeType: request.scopeKind,
    ...(request.scopeTargetId && { scopeTargetId: request.scopeTargetId }),
    ...(request.scopeKind === 'terminal' && { terminalSessionId: request.terminalSessionId }),
  };
  if (given) return { ...given, ...scope, messages: given.messages.map(endRun) };
  const now = Date.now();
  return { id: randomUUID(), ...scope, messages: [], createdAt: now, updatedAt: now, schemaVersion: 1 };
}

/** What was under way when the app was closed has ended since. */
function endRun(message: MessageRecord): MessageRecord {
  const run = message.role === 'tool' ? message.toolExecution : undefined;
  if (!run || !/^(reviewing|awaiting_approval|awaiting_answer|running)$/.test(run.state)) return message;
  return { ...message, toolExecution: { ...run, state: 'cancelled' } } as MessageRecord;
}
