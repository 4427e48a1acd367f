import type { DatabaseHandle } from '#contract/platform/database.ts';
import { type PayloadRow, parsePayload, parsePayloads } from '#core/database/payload.ts';
import { writeRecord } from '#core/database/write-record.ts';

export interface NetworkProxy {
  id: string;
  name: string;
  type: 'http' | 'socks5';
  address: string;
  port: number;
  /** May be empty, as may the password. */
  username: string;
  password: string;
  createdAt: number;
  updatedAt: number;
}

/** Without its password, which is a secret apart; earlier versions kept it in the record. */
export type StoredProxy = Omit<NetworkProxy, 'password'> & { password?: string };

export async function getNetworkProxyInternal(
  handle: DatabaseHandle,
  id: string,
): Promise<NetworkProxy | null> {
  const proxy = await readStoredProxy(handle, id);
  return proxy && withProxyPassword(handle, proxy);
}

export async function readStoredProxy(handle: DatabaseHandle, id: string): Promise<StoredProxy | null> {
  return parsePayload(
    await handle.first<PayloadRow>('SELECT payload FROM network_proxies WHERE id = ?', [id]),
  );
}

/** With their passwords, by id: the same order on every device. */
export async function listNetworkProxiesInternal(handle: DatabaseHandle): Promise<NetworkProxy[]> {
  const rows = await handle.all<PayloadRow>('SELECT payload FROM network_proxies ORDER BY id');
  return Promise.all(parsePayloads<StoredProxy>(rows).map((proxy) => withProxyPassword(handle, proxy)));
}

/** A password that is not given stays as it is. */
export async function writeNetworkProxy(handle: DatabaseHandle, proxy: StoredProxy): Promise<void> {
  const { password, ...record } = proxy;
  const name = passwordName(proxy.id);
  if (password) await handle.secrets.write(name, password);
  else if (password !== undefined) await handle.secrets.delete(name);
  await writeRecord(handle, 'network_proxies', record);
}

export async function deleteNetworkProxyInternal(handle: DatabaseHandle, id: string): Promise<void> {
  await handle.secrets.delete(passwordName(id));
  await handle.run('DELETE FROM network_proxies WHERE id = ?', [id]);
}

/** Part of the transaction that applies synced data. */
export async function replaceNetworkProxies(handle: DatabaseHandle, proxies: NetworkProxy[]): Promise<void> {
  const stored = await handle.all<{ id: string }>('SELECT id FROM network_proxies');
  await Promise.all(stored.map(({ id }) => deleteNetworkProxyInternal(handle, id)));
  await Promise.all(proxies.map((proxy) => writeNetworkProxy(handle, proxy)));
}

/** Resolves to whether there was something to seal. */
export async function sealPlaintextProxyPasswords(handle: DatabaseHandle): Promise<boolean> {
  const rows = await handle.all<PayloadRow>(
    `SELECT payload FROM network_proxies WHERE payload LIKE '%"password"%'`,
  );
  const proxies = rows
    .map((row) => parsePayload<StoredProxy>(row))
    .filter((proxy) => proxy?.password !== undefined);
  for (const proxy of proxies) await writeNetworkProxy(handle, proxy as StoredProxy);
  return proxies.length > 0;
}

export async function withProxyPassword(handle: DatabaseHandle, proxy: StoredProxy): Promise<NetworkProxy> {
  return { ...proxy, password: proxy.password ?? (await handle.secrets.read(passwordName(proxy.id))) ?? '' };
}

export const passwordName = (id: string): string => `network_proxies/${id}/password`;
