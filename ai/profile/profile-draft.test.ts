/*
 * Covers the pure functions behind the profile form: reading request parameters, switching the
 * kind of service and putting a draft into the settings. Nothing is stored; each step works on the
 * settings object that the step before returned.
 */
import { beforeAll, expect, test } from 'vitest';
import { normalizeAISettings } from '#ai/settings/ai-settings.ts';
import { createBuiltinProfile } from '#ai/settings/builtin-profile.ts';
import type { Platform } from '#contract/platform.ts';
import { buildSettings } from '#host/build-settings.ts';
import { installPlatform } from '#platform/platform.ts';
import {
  anthropicAddress,
  newProfile,
  openAIAddress,
  parseCustomRequestBody,
  withAPIType,
  withProfile,
} from './profile-draft.ts';

// Only `build` is supplied, and the cast hides that the other parts of the platform are absent
// here.
beforeAll(() => installPlatform({ build: buildSettings } as Platform));

test.each([
  [' ', {}],
  ['{"a": 1}', { a: 1 }],
  ['[]', null],
  ['null', null],
  ['42', null],
  ['{', null],
])('request parameters are a JSON object: %s', (text, expected) => {
  expect(parseCustomRequestBody(text)).toEqual(expected);
});

test('only an address that came by itself changes with the kind of service', () => {
  const profile = createBuiltinProfile('openai', 'p');
  const anthropic = withAPIType(profile, 'anthropic');
  expect(anthropic.baseUrl).toBe(anthropicAddress);
  expect(withAPIType(anthropic, 'openai').baseUrl).toBe(openAIAddress());
  // An own address equals neither default, so it stays.
  expect(withAPIType({ ...profile, baseUrl: 'http://own' }, 'anthropic').baseUrl).toBe('http://own');
});

test('a new profile becomes the chosen one, a changed one keeps its place', () => {
  const settings = normalizeAISettings({});
  // The draft lacks a key as well, but the model is checked first, so that error comes first.
  expect(() => withProfile(settings, newProfile('openai', 'p'), true)).toThrow('validation.model');
  const profile = { ...newProfile('openai', 'p'), model: 'm' };
  expect(() => withProfile(settings, profile, true)).toThrow('validation.apiKey');
  const added = withProfile(settings, { ...profile, apiKey: 'k', name: ' ' }, true);
  expect(added.builtin).toMatchObject({
    activeProfileId: 'p',
    profiles: [{ id: 'official' }, { id: 'p', name: 'OpenAI' }],
  });
  // This preset requires no key, so a model is enough.
  const two = withProfile(added, { ...newProfile('ollama', 'q'), model: 'm' }, true);
  // With `isNew` false, 'p' is replaced where it stands and 'q' stays active.
  const changed = withProfile(two, { ...profile, apiKey: 'k', name: 'Mine' }, false).builtin;
  expect(changed.activeProfileId).toBe('q');
  expect(changed.profiles.map(({ name }) => name)).toEqual(['Velmora Official', 'Mine', 'Ollama']);
});
