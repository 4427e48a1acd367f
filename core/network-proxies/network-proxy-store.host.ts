import { type PayloadRow, parsePayload, payloadField } from '#core/database/payload.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { AppError } from '#core/errors/app-error.ts';
import type { Opened } from '#core/local-data/edit-conflict.ts';
import { localDataMutation } from '#core/local-data/local-data-mutation.ts';
import { changesLogin, mergeEdit } from '#core/local-data/merge-edit.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import {
  deleteNetworkProxyInternal,
  getNetworkProxyInternal,
  type NetworkProxy,
  readStoredProxy,
  type StoredProxy,
  withProxyPassword,
  writeNetworkProxy,
} from './network-proxy-records.ts';

/** Without the password, so that one that can't be read closes no list. */
export interface ListedNetworkProxy extends Omit<NetworkProxy, 'password'> {
  /** Hosts that name it, also those that connect another way at the moment. */
  hostRefCount: number;
}

export interface NetworkProxyInput extends Omit<NetworkProxy, 'id' | 'password' | 'createdAt' | 'updatedAt'> {
  id?: string | undefined;
  /** Not given: stays as it is. */
  password?: string | undefined;
}

/** By name. */
export async function listNetworkProxies(): Promise<ListedNetworkProxy[]> {
  const database = await openVelmoraDatabase();
  const rows = await database.all<PayloadRow & { hostRefCount: number }>(
    `SELECT payload, ifnull(hostCount, 0) AS hostRefCount FROM network_proxies
     LEFT JOIN (SELECT ${payloadField('proxyId')} AS proxyId, count(*) AS hostCount FROM hosts GROUP BY 1)
       ON proxyId = id
     ORDER BY ${payloadField('name')} COLLATE NOCASE, id`,
  );
  return rows.flatMap(({ payload, hostRefCount }) => {
    const stored = parsePayload<StoredProxy>({ payload });
    if (!stored) return [];
    const { password: _, ...proxy } = stored;
    return { ...proxy, hostRefCount };
  });
}

export async function getNetworkProxy(id: string): Promise<NetworkProxy | null> {
  return getNetworkProxyInternal(await openVelmoraDatabase(), id);
}

/** Creates a proxy, or changes the one with the input's id. For `opened` see `mergeEdit`. */
export const saveNetworkProxy = localDataMutation(
  async (
    handle,
    given: NetworkProxyInput,
    opened?: Opened<NetworkProxyInput>,
  ): Promise<Omit<NetworkProxy, 'password'>> => {
    const stored = given.id ? await readStoredProxy(handle, given.id) : null;
    if (given.id && !stored && !opened) throw new AppError('networkProxies:missing');
    const isLoginEdited = stored && opened && changesLogin(opened.content, given);
    // One that can't be read doesn't keep the user from entering another.
    const current = isLoginEdited ? await withProxyPassword(handle, stored).catch(() => stored) : stored;
    const input = mergeEdit(current, opened, given);
    const { type, port } = input;
    const [name, address, username] = [input.name.trim(), input.address.trim(), input.username.trim()];
    const isPort = Number.isInteger(port) && port >= 1 && port <= 65_535;
    if (!name || !address || !isPort || (type !== 'http' && type !== 'socks5')) {
      throw new AppError('networkProxies:invalid');
    }
    const now = Date.now();
    const { password: former, ...known } = stored ?? {};
    const record = {
      ...known,
      id: input.id ?? createVelmoraId(),
      name,
      type,
      address,
      port,
      username,
      createdAt: stored?.createdAt ?? now,
      updatedAt: now,
    };
    const password = input.password ?? former;
    await writeNetworkProxy(handle, password === undefined ? record : { ...record, password });
    return record;
  },
);

/** Refused while a host names it. */
export const deleteNetworkProxy = localDataMutation(async (handle, id: string): Promise<void> => {
  const sql = `SELECT 1 FROM hosts WHERE ${payloadField('proxyId')} = ? LIMIT 1`;
  if (await handle.first(sql, [id])) throw new AppError('networkProxies:inUse');
  await deleteNetworkProxyInternal(handle, id);
});
