import { stopAgents } from '#ai/agent/stop-agents.ts';
import type { Opened } from '#core/local-data/edit-conflict.ts';
import type { AISettings } from './ai-settings.ts';
import { markKeys, withRealKeys } from './key-marks.ts';
import { getAISettings, storeAISettings } from './stored-ai-settings.ts';

/** With marks in the place of the keys, but for the profile that the user edits. */
export const readAISettings = async (editedProfileId?: string): Promise<AISettings> =>
  markKeys(await getAISettings(), editedProfileId);

/**
 * Takes the keys too: an empty one removes what is stored. For `opened` see `mergeEdit`. Who switches the assistant off also
 * stops what it does, even if his page goes away at once: there is no "Stop" any more.
 */
export async function saveAISettings(changed: AISettings, opened?: Opened<AISettings>): Promise<void> {
  const before = opened && { ...opened, content: withRealKeys(opened.content) };
  await storeAISettings(withRealKeys(changed), before);
  if (opened?.content.enabled && !changed.enabled) await stopAgents();
}
