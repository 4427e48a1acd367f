import { isPlainRecord } from '#contract/plain-record.ts';
import type { DatabaseHandle } from '#contract/platform/database.ts';
import { decodePlaintextSecret } from '#core/database/plaintext-secret.ts';
import { isUnreadable } from '#core/database/unreadable-secret.ts';
import { readSharedSettings } from '#core/local-data/shared-settings.ts';
import { type AISettings, normalizeAISettings } from './ai-settings.ts';
import type { BuiltinProfile } from './builtin-profile.ts';

// The keys of the providers are secrets of their own; the stored profiles have none.

/** For the stored record on its way to other devices: with the keys in clear. Rejects when one can't be read. */
export async function hydrateAIInSettings(
  handle: DatabaseHandle,
  stored: Record<string, unknown>,
): Promise<Record<string, unknown>> {
  if (!isPlainRecord(stored.ai)) return stored;
  const ai = await withProfiles(normalizeAISettings(stored.ai), (profile) => readKey(handle, profile));
  return { ...stored, ai };
}

/** For a record from another device, in the transaction that then stores the result. */
export async function moveAIKeysOut(
  handle: DatabaseHandle,
  received: Record<string, unknown>,
): Promise<Record<string, unknown>> {
  if (!isPlainRecord(received.ai)) return received;
  return { ...received, ai: await storeAIKeys(handle, normalizeAISettings(received.ai)) };
}

/** For the stored record of an earlier version, which kept them in there. Without any it is returned as it is. */
export async function sealClearAIKeys(
  handle: DatabaseHandle,
  stored: Record<string, unknown>,
): Promise<Record<string, unknown>> {
  const settings = normalizeAISettings(stored.ai);
  const inClear = settings.builtin.profiles.filter(({ apiKey }) => apiKey);
  if (inClear.length === 0) return stored;
  for (const profile of inClear) {
    await handle.secrets.write(keyName(profile.id), await readKey(handle, profile));
  }
  return { ...stored, ai: await withProfiles(settings, async () => '') };
}

type Keep = (handle: DatabaseHandle, name: string) => Promise<boolean>;

/** Resolves to the settings without them. Those of profiles that are gone go too. */
export async function storeAIKeys(
  handle: DatabaseHandle,
  settings: AISettings,
  isKept: Keep = async () => false,
): Promise<AISettings> {
  const before = normalizeAISettings((await readSharedSettings(handle)).ai).builtin.profiles;
  const { profiles } = settings.builtin;
  const gone = before.filter(({ id }) => profiles.every((profile) => profile.id !== id));
  await Promise.all(gone.map(({ id }) => handle.secrets.delete(keyName(id))));
  await Promise.all(
    profiles.map(async ({ id, apiKey }) => {
      if (apiKey) await handle.secrets.write(keyName(id), apiKey);
      else if (!(await isKept(handle, keyName(id)))) await handle.secrets.delete(keyName(id));
    }),
  );
  return withProfiles(settings, async () => '');
}

/** The user has never seen it, so an empty field is not his wish. */
export const keepUnreadable: Keep = async (handle, name) => {
  try {
    await handle.secrets.read(name);
    return false;
  } catch (error) {
    if (!isUnreadable(error)) throw error;
    return true;
  }
};

/** Earlier versions kept the key in the record; one from there is newer than a sealed one. */
export async function readKey(handle: DatabaseHandle, { id, apiKey }: BuiltinProfile): Promise<string> {
  return (decodePlaintextSecret(apiKey) ?? apiKey) || (await handle.secrets.read(keyName(id))) || '';
}

export async function withProfiles(
  settings: AISettings,
  keyOf: (profile: BuiltinProfile) => Promise<string>,
): Promise<AISettings> {
  const profiles = await Promise.all(
    settings.builtin.profiles.map(async (profile) => ({ ...profile, apiKey: await keyOf(profile) })),
  );
  return { ...settings, builtin: { ...settings.builtin, profiles } };
}

export const keyName = (profileId: string): string => `ai/${profileId}`;
