import type { DatabaseHandle } from '#contract/platform/database.ts';
import { type PayloadRow, parsePayloads } from '#core/database/payload.ts';
import { hostSecrets, readSecrets, writeSecrets } from '#core/database/record-secrets.ts';
import {
  listNetworkProxiesInternal,
  type NetworkProxy,
  writeNetworkProxy,
} from '#core/network-proxies/network-proxy-records.ts';

/** Hosts once held their proxy themselves; other clients still send such hosts through sync. */
interface HostWithProxy {
  id: string;
  name: string;
  proxyId?: string;
  connectMode?: string;
  proxyType?: NetworkProxy['type'];
  proxyAddress?: string;
  proxyPort?: number;
  proxyUsername?: string;
  proxyPassword?: string;
  createdAt: number;
  updatedAt: number;
}

const proxyFields = ['type', 'address', 'port', 'username', 'password'] as const;

/**
 * Makes proxy records of what hosts hold, one for all hosts with the same proxy. Runs when the database opens and after
 * sync has replaced the hosts. The order is fixed so that every device makes the same records.
 */
export async function migrateNetworkProxies(handle: DatabaseHandle): Promise<void> {
  const hosts = parsePayloads<HostWithProxy>(
    await handle.all<PayloadRow>(
      `SELECT payload FROM hosts WHERE payload LIKE '%"proxyAddress"%' ORDER BY id`,
    ),
  ).filter((host) => host.proxyAddress);
  if (hosts.length === 0) return;

  const proxies = await listNetworkProxiesInternal(handle);
  for (const host of hosts) {
    const { proxyType, proxyAddress, proxyPort, proxyUsername, proxyPassword, ...rest } = host;
    const secrets = await readSecrets(handle, hostSecrets, host.id);
    const wanted = {
      type: proxyType || 'http',
      address: proxyAddress ?? '',
      port: proxyPort ?? 0,
      username: proxyUsername ?? '',
      password: secrets.proxyPassword ?? proxyPassword ?? '',
    };
    const matching = proxies.filter((proxy) => proxyFields.every((field) => proxy[field] === wanted[field]));
    let proxy = matching.find(({ id }) => id === host.proxyId) ?? matching[0];
    if (!proxy) {
      const { createdAt, updatedAt } = host;
      proxy = {
        id: freeId(host.id, wanted, proxies),
        name: `${host.name} 代理`,
        ...wanted,
        createdAt,
        updatedAt,
      };
      await writeNetworkProxy(handle, proxy);
      proxies.push(proxy);
    }
    await handle.run('UPDATE hosts SET payload = ? WHERE id = ?', [
      JSON.stringify({ ...rest, proxyId: proxy.id, connectMode: host.connectMode || 'proxy' }),
      host.id,
    ]);
    if (secrets.proxyPassword) {
      await writeSecrets(handle, hostSecrets, host.id, { proxyPassword: '' }, host.updatedAt);
    }
  }
}

/** The host's own id may be taken by a proxy that was edited since. The proxy's fields then give the same id everywhere. */
function freeId(
  hostId: string,
  proxy: Omit<NetworkProxy, 'id' | 'name' | 'createdAt' | 'updatedAt'>,
  taken: NetworkProxy[],
): string {
  const candidate = `proxy-${hostId}`;
  const isFree = (id: string) => taken.every((other) => other.id !== id);
  if (isFree(candidate)) return candidate;
  const detailed = `${candidate}-${proxy.type}-${proxy.username}-${proxy.address}-${proxy.port}`;
  let id = detailed;
  for (let count = 2; !isFree(id); count++) id = `${detailed}-${count}`;
  return id;
}
