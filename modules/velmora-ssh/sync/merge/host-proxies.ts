import type { SyncRecord } from '#contract/ssh/sync-data.ts';
import type { Library } from './library.ts';

/**
 * Hosts carry a copy of their proxy for clients that know no separate ones. Such a client can have changed it: then it
 * becomes a proxy again, in the same way on every device.
 */
export function separateProxies({ hosts, networkProxies: proxies }: Library): void {
  for (const [hostId, host] of hosts) {
    if (!('proxyAddress' in host)) continue;
    const { proxyType, proxyAddress, proxyPort, proxyUsername, proxyPassword, ...rest } = host;
    hosts.set(hostId, rest as SyncRecord);
    if (!proxyAddress) continue;
    const wanted = {
      type: proxyType || 'http',
      address: proxyAddress,
      port: proxyPort ?? 0,
      username: proxyUsername ?? '',
      password: proxyPassword ?? '',
    };
    const named = proxies.get(String(host.proxyId));
    const same = [...(named ? [named] : []), ...proxies.values()].find((proxy) => isSame(proxy, wanted));
    const id = same?.id ?? freeId(host, wanted, (candidate) => !proxies.has(candidate));
    if (!same) {
      const { createdAt, updatedAt } = host;
      proxies.set(id, { id, name: `${host.name} 代理`, ...wanted, createdAt, updatedAt });
    }
    const connectMode = host.connectMode || 'proxy';
    hosts.set(hostId, { ...(rest as SyncRecord), proxyId: id, connectMode });
  }
}

export function copyProxiesToHosts({ hosts, networkProxies }: Library): SyncRecord[] {
  return [...hosts.values()].map((host) => {
    const proxy = networkProxies.get(String(host.proxyId));
    if (!proxy) return host;
    return {
      ...host,
      proxyType: proxy.type,
      proxyAddress: proxy.address,
      proxyPort: proxy.port,
      proxyUsername: proxy.username,
      proxyPassword: proxy.password,
    };
  });
}

type ProxyFields = Record<'type' | 'address' | 'port' | 'username' | 'password', unknown>;

const isSame = (proxy: SyncRecord, wanted: ProxyFields): boolean =>
  Object.entries(wanted).every(([field, value]) => (proxy[field] ?? '') === value);

/** The id that the host names may be that of a proxy which this device hasn't seen yet. */
function freeId(host: SyncRecord, wanted: ProxyFields, isFree: (id: string) => boolean): string {
  const own = `proxy-${host.id}`;
  const detailed = `${own}-${wanted.type}-${wanted.username}-${wanted.address}-${wanted.port}`;
  const candidates = [host.proxyId, own, detailed].filter(
    (id): id is string => typeof id === 'string' && id !== '',
  );
  const free = candidates.find(isFree);
  if (free) return free;
  let count = 2;
  while (!isFree(`${detailed}-${count}`)) count++;
  return `${detailed}-${count}`;
}
