import type { AISettings } from './ai-settings.ts';
import type { BuiltinProfile } from './builtin-profile.ts';

// A page gets marks in the place of keys. So it knows whether there is one and whether it has changed, and can copy, try
// and save a profile without having the key. Marks are good for as long as the host runs, like the page itself.

const marks = new Map<string, string>();
const keys = new Map<string, string>();

export function markKeys(settings: AISettings, exceptOf?: string): AISettings {
  return withKeys(settings, ({ id, apiKey }) => (id === exceptOf ? apiKey : markOf(apiKey)));
}

export const withRealKeys = (settings: AISettings): AISettings =>
  withKeys(settings, (profile) => withRealKey(profile).apiKey);

/** One that was typed in is real already. */
export const withRealKey = (profile: BuiltinProfile): BuiltinProfile => ({
  ...profile,
  apiKey: keys.get(profile.apiKey) ?? profile.apiKey,
});

function markOf(key: string): string {
  if (!key) return '';
  const mark = marks.get(key) ?? `key:${crypto.randomUUID()}`;
  marks.set(key, mark);
  keys.set(mark, key);
  return mark;
}

function withKeys(settings: AISettings, keyOf: (profile: BuiltinProfile) => string): AISettings {
  const profiles = settings.builtin.profiles.map((profile) => ({ ...profile, apiKey: keyOf(profile) }));
  return { ...settings, builtin: { ...settings.builtin, profiles } };
}
