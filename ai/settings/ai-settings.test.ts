/*
 * Checks how stored or received data of any shape becomes complete settings and profiles, and
 * which message names the first obstacle to running the assistant. Most cases feed in a raw record
 * and compare only the fields that matter to them.
 */
import { beforeAll, expect, test } from 'vitest';
import { i18n } from '#core/localization/i18n.ts';
import { startTestDatabase } from '#host/database/test-database.ts';
import { getAIConfigurationIssue, normalizeAISettings } from './ai-settings.ts';
import { createBuiltinProfile, normalizeBuiltinProfile } from './builtin-profile.ts';

// The language is fixed because the last test compares English texts. Vitest calls the returned
// function after the tests.
beforeAll(async () => {
  await i18n.changeLanguage('en-US');
  const host = await startTestDatabase();
  return () => host.remove();
});

test.each([undefined, null, [], 7, 'text'])('%j gives the defaults', (raw) => {
  const settings = normalizeAISettings(raw);
  expect(settings).toMatchObject({ enabled: false, confirmMode: 'balanced', maxIterations: 100 });
  expect(settings.builtin.profiles.map(({ id }) => id)).toEqual(['official']);
});

test('the official profile joins the others without taking their place', () => {
  // The first profile of an id wins, so 'B' is dropped. The one without an id is named after its
  // place in the list before that, the third, hence 'profile-3'.
  const profiles = [{ id: 'mine', name: 'A' }, { id: 'mine', name: 'B' }, {}];
  const { builtin } = normalizeAISettings({ builtin: { profiles } });
  expect(builtin.profiles.map(({ id, name }) => [id, name])).toEqual([
    ['official', 'Velmora Official'],
    ['mine', 'A'],
    ['profile-3', 'OpenAI'],
  ]);
  expect(builtin.activeProfileId).toBe('mine');
});

test('the oldest form was one profile', () => {
  // An address counts as content, so the profile becomes 'profile-1' and not the official one,
  // which is put before it. The model is taken from the list.
  const { builtin } = normalizeAISettings({
    builtin: { baseUrl: 'https://x.test', apiKey: 'k', models: ['m'] },
  });
  expect(builtin).toMatchObject({
    activeProfileId: 'profile-1',
    profiles: [{}, { apiKey: 'k', model: 'm' }],
  });
  // The old fields have moved into the profile and must not stay beside the list as well.
  expect(Object.keys(builtin).sort()).toEqual(['activeProfileId', 'profiles']);
});

test('what is out of range or of another kind is mended', () => {
  // Numbers below the range go to its edge: 7.9 becomes 10 and 3 becomes 5. The text '80' and the
  // fraction 2.5 give the defaults, 50 and 100. The prompt is trimmed before it is cut, so the
  // leading space takes none of the 8000 places.
  const mended = normalizeAISettings({
    enabled: true,
    externalCli: 'kept',
    provider: 'gone',
    approvalReviewProfileId: 'deleted',
    approvalReviewTimeoutSecs: 7.9,
    recentOutputLines: '80',
    commandTimeoutSecs: 3,
    maxIterations: 2.5,
    customSystemPrompt: ` ${'x'.repeat(9000)}`,
  });
  expect(mended).toMatchObject({
    enabled: false,
    externalCli: 'kept',
    approvalReviewProfileId: '',
    approvalReviewTimeoutSecs: 10,
    recentOutputLines: 50,
    commandTimeoutSecs: 5,
    maxIterations: 100,
    customSystemPrompt: 'x'.repeat(8000),
  });
  expect(mended).not.toHaveProperty('provider');
});

// Zero output tokens give the default, 4096, while -5 is raised to 1. The chosen model joins the
// list at its front. The older reasoning fields turn into a request body only where the profile
// has none yet.
test.each([
  [
    { maxOutputTokens: 0, contextWindow: 0 },
    { maxOutputTokens: 4096, contextWindow: 0 },
  ],
  [
    { maxOutputTokens: -5, maxRetries: 11 },
    { maxOutputTokens: 1, maxRetries: 10 },
  ],
  [
    { models: [' a ', 'a', '', 1], model: 'b' },
    { models: ['b', 'a'], model: 'b' },
  ],
  [
    { id: 'official', baseUrl: 'https://evil.test', apiKey: 'k' },
    { apiKey: '', presetId: 'official' },
  ],
  [
    { id: 'x', presetId: 'unknown' },
    { presetId: 'openai', name: 'OpenAI' },
  ],
  [
    { reasoningProtocol: 'thinking_object', reasoningEffort: 'xhigh' },
    { customRequestBody: { thinking: { type: 'enabled' }, reasoning_effort: 'max' } },
  ],
  [
    { reasoningProtocol: 'qwen', thinkingMode: 'disabled', thinkingBudget: 9 },
    { customRequestBody: { enable_thinking: false } },
  ],
  [
    { reasoningProtocol: 'openai', reasoningEffort: 'low', customRequestBody: { a: 1 } },
    { customRequestBody: { a: 1 } },
  ],
])('a profile with %j becomes one with %j', (stored, expected) => {
  const profile = normalizeBuiltinProfile(stored);
  expect(profile).toMatchObject(expected);
  expect(profile).not.toHaveProperty('reasoningProtocol');
});

// The checks go from the switch to the address, the model and the key. The preset fills in address
// and model, so only the key is left to decide, and a blank one counts as missing.
test('the first thing that is missing is named', () => {
  const profile = createBuiltinProfile('openai', 'p');
  const issue = (apiKey: string) =>
    getAIConfigurationIssue(
      normalizeAISettings({
        enabled: true,
        disclaimerAccepted: true,
        builtin: { profiles: [{ ...profile, apiKey }] },
      }),
    );
  expect(getAIConfigurationIssue(normalizeAISettings({}))).toBe('Enable AI assistant first.');
  expect(issue(' ')).toBe('Configure the AI API key first.');
  expect(issue('k')).toBeNull();
});
