import { aiClient } from './ai-client.ts';

/** As if the user had said "Stop" in every chat, and taken back what waits there. */
export async function stopAgents(): Promise<void> {
  const atWork = (await aiClient.list()).filter(({ busy }) => busy);
  // One may have ended by itself meanwhile.
  await Promise.allSettled(atWork.map(({ aiSessionId }) => stop(aiSessionId)));
}

async function stop(id: string): Promise<void> {
  const { queuedPrompts } = await aiClient.takeOver(id);
  // One may have its turn meanwhile.
  await Promise.allSettled(
    queuedPrompts.map(({ clientMessageId }) =>
      aiClient.send(id, { type: 'delete_queued_message', clientMessageId }),
    ),
  );
  await aiClient.send(id, { type: 'cancel' });
}
