/*
 * Puts one question to an agent through `aiClient` and turns its events into a single answer. Text
 * is gathered until the agent is idle; an error event, a failed send or the timeout rejects
 * instead, and the first of these wins.
 */
import type { BuiltinProfile } from '#ai/settings/builtin-profile.ts';
import { AppError } from '#core/errors/app-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { testSettings, usesOfficialService } from './agent-settings.ts';
import { aiClient } from './ai-client.ts';

const leastSeconds = 5;

/** Asks the profile's model for a short answer and gives it back. */
export async function testAIProfile(profile: BuiltinProfile, limit: number): Promise<string> {
  // 30.9 becomes 30, while 2 and NaN both become 5.
  const seconds = Math.max(leastSeconds, Math.trunc(limit) || 0);
  const settings = await testSettings(profile, seconds);
  const id = await aiClient.start(
    { settings, language: i18n.language, scopeKind: 'global', globalHosts: [] },
    null,
    usesOfficialService(settings),
  );
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const timer = setTimeout(() => reject(new AppError('errors:ai.timeout')), seconds * 1000);
  let reply = '';
  // Subscribed before the prompt is sent, so no part of the reply is missed.
  aiClient.subscribe(id, (event) => {
    if (event.type === 'assistant_text') reply += event.delta;
    // A blank reply still counts as success and gives a fixed text.
    if (event.type === 'idle') resolve(reply.trim() || i18n.t('errors:ai.apiNoText'));
    if (event.type === 'error') reject(new Error(event.message || i18n.t('errors:ai.requestFailed')));
  });
  const { model } = profile;
  const clientMessageId = `profile-test-${Date.now()}`;
  aiClient
    .send(id, { type: 'prompt', text: i18n.t('errors:ai.testPrompt'), model, clientMessageId })
    .catch(reject);
  try {
    return await promise;
  } finally {
    clearTimeout(timer);
    // Also drops the subscription, so that needs no call of its own.
    await aiClient.close(id);
  }
}
