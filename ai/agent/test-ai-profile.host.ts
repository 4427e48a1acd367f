/*
 * Tries out a profile with a short-lived engine agent: it sends one prompt and gathers the
 * streamed text until the agent is idle. One promise is settled by whatever comes first: idle, an
 * error event, a failed send or the timeout. What comes later has no effect on it.
 */
import type { BuiltinProfile } from '#ai/settings/builtin-profile.ts';
import { withRealKey } from '#ai/settings/key-marks.ts';
import { AppError } from '#core/errors/app-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { getVelmoraNativeModule } from '#session/engine-client/engine.ts';
import { testSettings } from './agent-settings.ts';
import { closeEngineAgent, sendToEngineAgent, startEngineAgent } from './engine-agents.ts';

const leastSeconds = 5;

/** Asks the profile's model for a short answer and gives it back. */
export async function testAIProfile(profile: BuiltinProfile, limit: number): Promise<string> {
  // 12.7 becomes 12, while 2 and NaN both become 5.
  const seconds = Math.max(leastSeconds, Math.trunc(limit) || 0);
  const settings = await testSettings(withRealKey(profile), seconds);
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  let reply = '';
  let id = '';
  // Hears the events of all agents, hence the check of the id, which is empty until the agent has
  // started.
  const unlisten = getVelmoraNativeModule().listen('onAIEvent', ({ aiSessionId, event }) => {
    if (aiSessionId !== id) return;
    if (event.type === 'assistant_text') reply += event.delta;
    if (event.type === 'idle') resolve(reply.trim() || i18n.t('errors:ai.apiNoText'));
    if (event.type === 'error') reject(new Error(event.message || i18n.t('errors:ai.requestFailed')));
  });
  let timer: ReturnType<typeof setTimeout> | undefined;
  try {
    id = await startEngineAgent({
      language: i18n.language,
      scopeKind: 'global',
      globalHosts: [],
      settings,
      initialConversation: null,
    });
    // Starts after the agent does, so the time for starting it isn't counted.
    timer = setTimeout(() => reject(new AppError('errors:ai.timeout')), seconds * 1000);
    const { model } = profile;
    const clientMessageId = `profile-test-${Date.now()}`;
    const prompt = { type: 'prompt', text: i18n.t('errors:ai.testPrompt'), model, clientMessageId } as const;
    // Not awaited, so that the timeout can also end a send that hangs.
    sendToEngineAgent(id, prompt).catch(reject);
    return await promise;
  } finally {
    clearTimeout(timer);
    unlisten();
    // The id is still empty if the start failed: then there is nothing to close.
    if (id) await closeEngineAgent(id);
  }
}
