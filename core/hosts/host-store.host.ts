import type { DatabaseHandle } from '#contract/platform/database.ts';
import { requireCredential } from '#core/credentials/credential-records.ts';
import { payloadField } from '#core/database/payload.ts';
import {
  deleteEmptySecrets,
  deleteSecrets,
  hostSecrets,
  readSecrets,
  type SecretChanges,
  type SecretTable,
  secretsToCompare,
  writeSecrets,
} from '#core/database/record-secrets.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { AppError } from '#core/errors/app-error.ts';
import type { Opened } from '#core/local-data/edit-conflict.ts';
import { localDataMutation } from '#core/local-data/local-data-mutation.ts';
import { mergeEdit } from '#core/local-data/merge-edit.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import type { Host, HostInput, HostSecrets } from './host.ts';
import { ensureRootHostGroup } from './host-group-records.ts';
import {
  getHostInternal,
  hostDefaults,
  listHostsInternal,
  parseHost,
  readStoredHost,
  type StoredHost,
  writeStoredHost,
} from './host-records.ts';
import { mergeHost } from './merge-host.ts';
import { privateTexts, readPrivateTexts, withPrivateTexts } from './private-settings.ts';
import { deleteSFTPFavoritesOf } from './sftp-favorite-records.ts';

/** By group, then by position in it. Without their startup commands and environments. */
export async function listHosts(): Promise<Host[]> {
  return listHostsInternal(await openVelmoraDatabase());
}

export async function getHost(id: string): Promise<Host | null> {
  return getHostInternal(await openVelmoraDatabase(), id);
}

export async function getHostSecrets(id: string): Promise<HostSecrets> {
  return readSecrets(await openVelmoraDatabase(), loginSecrets, id);
}

/** Those that a form reads apart, and only changes when somebody types them. */
const loginSecrets: SecretTable<keyof HostSecrets> = {
  ...hostSecrets,
  fields: ['password', 'proxyPassword', 'otpSecret'],
};

/** Creates a host, or changes the one with the input's id. For `opened` see `mergeEdit`. */
export const saveHost = localDataMutation(
  async (handle, given: HostInput, opened?: Opened<HostInput>): Promise<Host> => {
    const stored = given.id ? await readStoredHost(handle, given.id) : null;
    // One of a newer client's policies stays.
    const current = stored && {
      ...parseHost(withPrivateTexts(stored, await readPrivateTexts(handle, stored.id))),
      aiCommandPolicy: stored.aiCommandPolicy ?? hostDefaults.aiCommandPolicy,
      ...(await secretsToCompare(handle, loginSecrets, stored.id, given, opened)),
    };
    const input = mergeEdit(current, opened, given);
    const customId = normalizeCustomId(input.customId ?? stored?.customId);
    const credentialId =
      input.authMode === 'credential' ? await requireCredential(handle, input.credentialId) : undefined;
    const groupId = input.groupId ?? (await ensureRootHostGroup(handle, input.groupName ?? ''));
    const host = mergeHost(stored, input, {
      id: stored?.id || input.id || createVelmoraId(),
      customId,
      credentialId,
      groupId,
    });
    await requireUniqueIds(handle, host);
    await requireProxy(handle, host);
    await writeStoredHost(handle, host);
    await writeSecrets(handle, hostSecrets, host.id, secretChanges(input), host.updatedAt);
    await deleteEmptySecrets(handle, hostSecrets, host.id);
    return parseHost(withPrivateTexts(host, await readPrivateTexts(handle, host.id)));
  },
);

/** Its secrets and favourite folders go with it. */
export const deleteHost = localDataMutation(async (handle, id: string): Promise<void> => {
  await deleteSecrets(handle, hostSecrets, id);
  await handle.run('DELETE FROM hosts WHERE id = ?', [id]);
  await deleteSFTPFavoritesOf(handle, `host:${id}`);
});

function normalizeCustomId(given: string | undefined): string | undefined {
  const customId = given?.trim().toLowerCase();
  if (!customId) return undefined;
  if (!/^[a-z0-9][a-z0-9._-]{0,63}$/.test(customId)) throw new AppError('hosts:form.customIdInvalid');
  return customId;
}

/** A host answers to its id and to its custom id, so neither may be another host's. */
async function requireUniqueIds(handle: DatabaseHandle, { id, customId }: StoredHost): Promise<void> {
  // Two queries, since only the first has an index to use.
  const taken = await handle.first(
    `SELECT 1 FROM hosts WHERE lower(${payloadField('customId')}) IN (?, ?) AND id <> ?
     UNION ALL
     SELECT 1 FROM hosts WHERE lower(id) = ? AND id <> ?`,
    [customId ?? null, id.toLowerCase(), id, customId ?? null, id],
  );
  if (taken) throw new AppError('hosts:form.customIdExists');
}

async function requireProxy(
  handle: DatabaseHandle,
  { connectMode, proxyId = '' }: StoredHost,
): Promise<void> {
  if (connectMode !== 'proxy') return;
  const proxy = await handle.first('SELECT 1 FROM network_proxies WHERE id = ?', [proxyId]);
  if (!proxy) throw new AppError('networkProxies:required');
}

/** A host with a saved credential keeps its own password for the day it is used again. */
function secretChanges(input: HostInput): SecretChanges<(typeof hostSecrets.fields)[number]> {
  const passwords = { manual: input.password, passwordless: '', credential: undefined };
  return {
    password: passwords[input.authMode],
    otpSecret: input.otpSecret?.trim(),
    proxyPassword: '',
    ...privateTexts({ ...input, startupCommand: input.startupCommand?.trim() }),
  };
}
