import { setTimeout as sleep } from 'node:timers/promises';
import { storeConversation } from '#ai/conversations/conversation-records.ts';
import { unstoredConversations } from '#ai/conversations/unstored-conversations.ts';
import type { DatabaseLayer } from '#contract/platform/database.ts';
import type { AgentEvent } from '#contract/ssh/agent-events.ts';
import { databaseName } from '#core/database/database-name.ts';
import { translateError } from '#core/errors/translate-error.ts';
import type { VelmoraSSHEngine } from '#modules/velmora-ssh/velmora-ssh.ts';

/** While an answer comes in, so much of it can be lost with the machine. */
const saveEveryMs = 10_000;

/**
 * A long conversation takes longer. Others want their turns then: each save is followed by a rest of so many times its
 * length. The first of these can wait, or an answer would be stored late.
 */
const rest = 5;
const mostOwedMs = 1000;

/**
 * Events after which the conversation is kept at once: a question was taken up, something is being done on a server, or
 * all is over.
 */
const isTurningPoint = (event: AgentEvent): boolean =>
  event.type === 'user_message' ||
  event.type === 'idle' ||
  (event.type === 'tool_execution' && event.execution.state === 'running');

/**
 * Stores what comes to the assistant's conversations, whether a page is open or not. One that is deleted has no session
 * any more: looked up inside the transaction, it can't come back.
 */
export function keepConversations(
  engine: Pick<VelmoraSSHEngine, 'listen' | 'findConversation'>,
  layer: DatabaseLayer,
): { saveAll(): Promise<void> } {
  const waiting = new Map<string, NodeJS.Timeout>();
  const queued = new Set<string>();
  /** By agent: its conversation, and why that could not be stored. */
  const failures = new Map<string, [conversationId: string, reason: string]>();
  let lastSave = Promise.resolve();
  let restsUntil = 0;

  function saveLater(id: string): void {
    if (!waiting.has(id)) waiting.set(id, setTimeout(save, saveEveryMs, id).unref());
  }

  function save(id: string): void {
    clearTimeout(waiting.get(id));
    waiting.delete(id);
    // One that has yet to begin takes this along: a model may do hundreds of things at once.
    if (queued.has(id)) return;
    queued.add(id);
    lastSave = lastSave.then(async () => {
      queued.delete(id);
      const began = performance.now();
      await store(id);
      const now = performance.now();
      restsUntil = Math.min(Math.max(restsUntil, now) + rest * (now - began), now + 2 * mostOwedMs);
      if (restsUntil > now + mostOwedMs) await sleep(restsUntil - now - mostOwedMs);
    });
  }

  async function store(id: string): Promise<void> {
    try {
      const database = await layer.open(databaseName);
      await database.transaction(async (handle) => {
        const conversation = engine.findConversation(id);
        // A provider that is only tried out has no scope.
        if (conversation?.scopeTargetId && conversation.messages.length) {
          await storeConversation(handle, conversation);
        }
      });
      if (failures.delete(id)) tellFailures();
    } catch (error) {
      console.error('A conversation could not be stored yet.', (error as Error).message);
      const conversation = engine.findConversation(id);
      if (conversation) {
        failures.set(id, [conversation.id, translateError(error)]);
        saveLater(id);
      } else failures.delete(id);
      tellFailures();
    }
  }

  const tellFailures = () => unstoredConversations.set(Object.fromEntries(failures.values()));

  engine.listen('onAIEvent', ({ aiSessionId, event }) => {
    if (isTurningPoint(event)) save(aiSessionId);
    else saveLater(aiSessionId);
  });
  return {
    async saveAll() {
      for (const id of [...waiting.keys()]) save(id);
      await lastSave;
    },
  };
}
