/*
 * Stores a change to the terminal preferences and then tells the running screens of it. The
 * caller's function gets the normalized stored preferences and returns just the fields that it
 * changes; the mutation merges, writes and returns the full result. That result is set on
 * savedTerminalPreferences after the mutation has finished, so a failed write reaches no listener.
 */
import { asPlainRecord } from '#contract/plain-record.ts';
import type { DatabaseHandle } from '#contract/platform/database.ts';
import { localDataMutation, notSynced } from '#core/local-data/local-data-mutation.ts';
import { readSharedSettings, writeSharedSettings } from '#core/local-data/shared-settings.ts';
import {
  deviceLocalTerminalPreferences,
  normalizeTerminalPreferences,
  savedTerminalPreferences,
  type TerminalPreferences,
} from './terminal-preferences.ts';

/** For a change that depends on what is stored. */
export async function updateTerminalPreferences(decide: PreferenceChange): Promise<TerminalPreferences> {
  const preferences = await changePreferences(decide);
  savedTerminalPreferences.set(preferences);
  return preferences;
}

type PreferenceChange = (earlier: TerminalPreferences) => Partial<TerminalPreferences>;

const changePreferences = localDataMutation(async (handle: DatabaseHandle, decide: PreferenceChange) => {
  const stored = asPlainRecord((await readSharedSettings(handle)).terminal);
  const before = normalizeTerminalPreferences(stored);
  const change = decide(before);
  if (Object.keys(change).length === 0) return notSynced(before);
  const after = normalizeTerminalPreferences({ ...stored, ...change });
  const changed = Object.keys(change) as (keyof TerminalPreferences)[];
  // The changed fields come from the normalized result, while the others keep their stored form,
  // even where normalizing would alter them.
  const terminal = { ...stored, ...Object.fromEntries(changed.map((field) => [field, after[field]])) };
  await writeSharedSettings(handle, 'terminal', terminal);
  // A field counts here if it isn't device-local and its normalized value differs; setting the
  // same value again is written but not synced.
  const isSynced = changed.some(
    (field) =>
      !(deviceLocalTerminalPreferences as string[]).includes(field) &&
      JSON.stringify(before[field]) !== JSON.stringify(after[field]),
  );
  return isSynced ? after : notSynced(after);
});
