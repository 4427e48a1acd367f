/*
 * Takes over the conversation and the active id from their old values, once: `doneKey` is written
 * last, and a later run stops at it.
 */
import { isAIConversation } from '#ai/agent/agent-records.ts';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { localDataMutation, notSynced } from '#core/local-data/local-data-mutation.ts';
import { storeConversation, wasChosen, writeActiveId } from './conversation-records.ts';
import { globalAIConversationScope } from './conversation-scope.ts';

const doneKey = 'ai_conversations_migrated_v1';

/** An earlier version kept one conversation, and the id of the one in front, as values of their own. */
export const migrateEarlierConversation = localDataMutation(async (handle) => {
  if (await getJSONValue(handle, doneKey, false)) return notSynced(undefined);
  const scope = globalAIConversationScope;
  // Asked before the writes below, so it tells of the state that was found; a choice already made
  // keeps its place.
  const hadChoice = await wasChosen(handle, scope);
  const record = await getJSONValue<unknown>(handle, 'ai_global_conversation_v2', null);
  // Anything but a valid conversation of the global scope is passed over, and the migration still
  // counts as done.
  if (isAIConversation(record) && record.scopeType === 'global') await storeConversation(handle, record);
  const activeId = await getJSONValue<unknown>(handle, 'ai_active_conversation_v1', null);
  if (!hadChoice && typeof activeId === 'string' && activeId) await writeActiveId(handle, scope, activeId);
  await setJSONValue(handle, doneKey, true);
  return notSynced(undefined);
});
