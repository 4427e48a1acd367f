import { asPlainRecord } from '#contract/plain-record.ts';
import type { DatabaseHandle } from '#contract/platform/database.ts';
import type { SSHKeyType } from '#contract/ssh/keys.ts';
import { type PayloadRow, parsePayload } from '#core/database/payload.ts';
import { writeRecord } from '#core/database/write-record.ts';
import { AppError } from '#core/errors/app-error.ts';
import { readSharedSettings } from '#core/local-data/shared-settings.ts';

/** A login that hosts refer to. Fields that newer clients have added are kept. */
export interface Credential {
  id: string;
  name: string;
  username: string;
  authType: CredentialAuthType;
  /** Of a private key, when it shows. */
  keyType?: SSHKeyType | undefined;
  createdAt: number;
  updatedAt: number;
}

/** The last two belong to other clients: they are kept and synced, but open no connection here. */
export type CredentialAuthType = 'password' | 'privateKey' | 'localKey' | 'sshAgent';

export async function getCredentialInternal(handle: DatabaseHandle, id: string): Promise<Credential | null> {
  return parsePayload(await handle.first<PayloadRow>('SELECT payload FROM credentials WHERE id = ?', [id]));
}

/** For whoever refers to it, in the transaction that saves the reference: it may have been deleted a moment ago. */
export async function requireCredential(handle: DatabaseHandle, id = ''): Promise<string> {
  const credential = await getCredentialInternal(handle, id);
  if (!credential) throw new AppError('errors:ssh.credentialInvalid');
  return credential.id;
}

/** Ids of those that the user logs in to a bastion with: they stay as long as it does. */
export async function listBastionKeys(handle: DatabaseHandle): Promise<unknown[]> {
  const { profiles } = asPlainRecord((await readSharedSettings(handle)).zorvane);
  return Array.isArray(profiles) ? profiles.map((profile) => asPlainRecord(profile).credentialId) : [];
}

export async function writeCredential(handle: DatabaseHandle, credential: Credential): Promise<void> {
  const { name, username, authType, createdAt, updatedAt } = credential;
  await writeRecord(handle, 'credentials', credential, { name, username, authType, createdAt, updatedAt });
}
