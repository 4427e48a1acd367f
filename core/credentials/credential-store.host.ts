/*
 * Lists, reads, saves and deletes the logins that hosts refer to: the record lies in
 * `credentials`, its secrets apart from it. A save merges the edit with what is stored, reduces
 * the secrets to those of the chosen type, checks that the needed one remains, and then writes
 * record and secrets. All of this runs on the handle from `localDataMutation`, and the checks come
 * before the first write, so a refusal changes nothing.
 */
import type { DatabaseHandle } from '#contract/platform/database.ts';
import type { SSHKeyType } from '#contract/ssh/keys.ts';
import { type PayloadRow, parsePayloads, payloadField } from '#core/database/payload.ts';
import {
  credentialSecrets,
  deleteSecrets,
  readSecrets,
  type SecretChanges,
  secretsToCompare,
  storedSecretFields,
  writeSecrets,
} from '#core/database/record-secrets.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { AppError } from '#core/errors/app-error.ts';
import type { Opened } from '#core/local-data/edit-conflict.ts';
import { localDataMutation } from '#core/local-data/local-data-mutation.ts';
import { mergeEdit } from '#core/local-data/merge-edit.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import {
  type Credential,
  type CredentialAuthType,
  getCredentialInternal,
  listBastionKeys,
  writeCredential,
} from './credential-records.ts';
import { privateKeyTypeForSave } from './ssh-key-tools.ts';

export interface CredentialSecrets {
  password?: string;
  privateKey?: string;
  passphrase?: string;
}

/** A secret that is not given keeps what is stored; an empty one removes it. */
export interface CredentialInput extends SecretChanges<keyof CredentialSecrets> {
  id?: string | undefined;
  name: string;
  username: string;
  authType: CredentialAuthType;
}

/** By name. */
export async function listCredentials(): Promise<Credential[]> {
  const database = await openVelmoraDatabase();
  // Names that differ only in ASCII case sort as equal; `createdAt` and `id` then give them a
  // fixed order.
  const sql = 'SELECT payload FROM credentials ORDER BY name COLLATE NOCASE, createdAt, id';
  return parsePayloads(await database.all<PayloadRow>(sql));
}

/** Whether the system's keyring guards what credentials hold. */
export async function areCredentialsGuarded(): Promise<boolean> {
  return (await openVelmoraDatabase()).secrets.areGuarded();
}

export async function getCredential(id: string): Promise<Credential | null> {
  return getCredentialInternal(await openVelmoraDatabase(), id);
}

export async function getCredentialSecrets(id: string): Promise<CredentialSecrets> {
  return readSecrets(await openVelmoraDatabase(), credentialSecrets, id);
}

/** Creates a credential, or changes the one with the input's id. For `opened` see `mergeEdit`. */
export const saveCredential = localDataMutation(
  async (handle, given: CredentialInput, opened?: Opened<CredentialInput>): Promise<Credential> => {
    const stored = given.id ? await getCredentialInternal(handle, given.id) : null;
    const current = stored && {
      ...stored,
      ...(await secretsToCompare(handle, credentialSecrets, stored.id, given, opened)),
    };
    const input = mergeEdit(current, opened, given);
    // An id that is given but not stored is used for the new record; without one a fresh id is
    // made.
    const id = stored?.id || input.id || createVelmoraId();
    const changes = secretChanges(input);
    await requireSecret(handle, id, input.authType, changes);
    const keyType =
      input.authType === 'privateKey' ? await keyTypeAfter(handle, id, changes, stored) : undefined;

    const now = Date.now();
    // The stored record comes first, so that fields unknown here survive. `keyType` is named even
    // when it is undefined: otherwise the type of an old key would outlive the change to a
    // password.
    const credential: Credential = {
      ...stored,
      id,
      name: input.name.trim(),
      username: input.username.trim(),
      authType: input.authType,
      keyType,
      createdAt: stored?.createdAt ?? now,
      updatedAt: now,
    };
    await writeCredential(handle, credential);
    await writeSecrets(handle, credentialSecrets, id, changes, now);
    return credential;
  },
);

/** Refused while a host uses it, or a bastion to log in with. */
export const deleteCredential = localDataMutation(async (handle, id: string): Promise<void> => {
  const sql = `SELECT 1 FROM hosts WHERE ${payloadField('credentialId')} = ? LIMIT 1`;
  // Hosts are asked first, and one match is enough to refuse. The ids that bastions use come from
  // the shared settings, so no query on `hosts` would find them.
  if ((await handle.first(sql, [id])) || (await listBastionKeys(handle)).includes(id)) {
    throw new AppError('errors:ssh.credentialInUse');
  }
  await deleteSecrets(handle, credentialSecrets, id);
  await handle.run('DELETE FROM credentials WHERE id = ?', [id]);
});

/** Only the secrets of the chosen type stay. */
function secretChanges({ authType, password, privateKey, passphrase }: CredentialInput) {
  // An empty string removes a stored secret, undefined leaves it alone. Going from a key to the
  // password 'p' gives 'p' and two empty strings, so key and passphrase go; a rename without a
  // password gives undefined there, and the stored one stays.
  const none = { password: '', privateKey: '', passphrase: '' };
  if (authType === 'password') return { ...none, password };
  return authType === 'privateKey' ? { ...none, privateKey, passphrase } : none;
}

/** Looks at what the save would leave, so that an emptied field can't wipe the stored secret. */
async function requireSecret(
  handle: DatabaseHandle,
  id: string,
  authType: CredentialAuthType,
  changes: SecretChanges<keyof CredentialSecrets>,
): Promise<void> {
  if (authType !== 'password' && authType !== 'privateKey') return;
  // A key of nothing but blanks is no key, but blanks may belong to a password, so that is not
  // trimmed. An empty string gets past `??` and is refused even when a secret is stored; undefined
  // goes on to look at the stored fields.
  const given = authType === 'password' ? changes.password : changes.privateKey?.trim();
  // Works because the two types that get here have the same names as their secret fields.
  const present = given ?? (await storedSecretFields(handle, credentialSecrets, id)).has(authType);
  if (present) return;
  throw new AppError(
    authType === 'password' ? 'errors:ssh.passwordRequired' : 'errors:zorvane.credentialContentMissing',
  );
}

async function keyTypeAfter(
  handle: DatabaseHandle,
  id: string,
  changes: SecretChanges<keyof CredentialSecrets>,
  stored: Credential | null,
): Promise<SSHKeyType | undefined> {
  // With neither touched the stored type still holds, and no secret has to be read.
  if (changes.privateKey === undefined && changes.passphrase === undefined) return stored?.keyType;
  const bothGiven = changes.privateKey !== undefined && changes.passphrase !== undefined;
  // The type is found from key and passphrase together, so the one not given comes from the store,
  // which still has the old values at this point. An empty passphrase counts as given and is not
  // replaced by the stored one.
  const kept = bothGiven ? {} : await readSecrets(handle, credentialSecrets, id);
  return privateKeyTypeForSave(
    changes.privateKey ?? kept.privateKey ?? '',
    changes.passphrase ?? kept.passphrase,
  );
}
