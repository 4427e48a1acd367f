import { randomUUID } from 'node:crypto';
import type { AgentStartRequest } from '#contract/ssh/agent.ts';
import type { AIConversation, MessageRecord } from '#contract/ssh/agent-conversation.ts';
import { endOpenRun } from '#contract/ssh/agent-tools.ts';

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

const endRun = (message: MessageRecord): MessageRecord =>
  message.role === 'tool' && message.toolExecution
    ? { ...message, toolExecution: endOpenRun(message.toolExecution) }
    : message;
