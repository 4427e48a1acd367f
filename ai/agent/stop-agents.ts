import type { LiveAgentSession } from '#contract/ssh/agent.ts';
import { aiClient } from './ai-client.ts';

/** As if the user had said "Stop" in every chat. What waits there goes back to where he writes. */
export async function stopAgents(): Promise<void> {
  const atWork = (await aiClient.list()).filter(({ busy }) => busy);
  // One may have ended by itself meanwhile.
  await Promise.allSettled(atWork.map(({ aiSessionId }) => stop(aiSessionId)));
}

/** Resolves when it is at rest: then nothing that it ran for the user goes on, where its server could be reached. */
export async function stopAgent(id: string): Promise<void> {
  await stop(id);
  const isAtWork = ({ aiSessionId, busy }: LiveAgentSession) => busy && aiSessionId === id;
  while ((await aiClient.list()).some(isAtWork)) await new Promise((resolve) => setTimeout(resolve, 50));
}

async function stop(id: string): Promise<void> {
  const { queuedPrompts } = await aiClient.takeOver(id);
  // One may have its turn meanwhile. Each comes before what the chat has got back already.
  await Promise.allSettled(
    queuedPrompts
      .toReversed()
      .map(({ clientMessageId }) => aiClient.send(id, { type: 'delete_queued_message', clientMessageId })),
  );
  await aiClient.send(id, { type: 'cancel' });
}
