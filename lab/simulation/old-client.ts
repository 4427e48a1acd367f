import { fileURLToPath } from 'node:url';
import type { EngineSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncData, SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { createVelmoraSSH } from '#modules/velmora-ssh/velmora-ssh.ts';
import { sha256 } from '#sync/remote/sha256.ts';
import { type Change, portOf, secretsOf } from './change-library.ts';

const engine = createVelmoraSSH({
  folder: '/nonexistent',
  locate: async (uri) => fileURLToPath(uri),
});

/**
 * A device with an early version: it knows hosts, whose proxies stand in them, and leaves out every list and every part
 * of the settings that came later. It works on what the cloud holds. Null when another device was faster, or the cloud is empty.
 */
export async function changeAsOldClient(
  config: EngineSyncConfig,
  passwords: string[],
  name: string,
  [which = 0, what = 0]: number[],
): Promise<Change | null> {
  const remote = await engine.readSyncRemote(config, null);
  if (remote === 'unchanged' || !remote.envelope) return null;
  const envelope = remote.envelope as SyncEnvelope;
  for (const password of passwords) {
    const plain = await engine.decryptSyncData(password, envelope.data).catch(() => null);
    if (plain === null) continue;
    const { networkProxies, terminalThemes, sftpFavoritePaths, assetLogos, descent, ...data }: SyncData =
      JSON.parse(plain);
    if (data.settings) data.settings = { terminal: data.settings.terminal };
    const host = data.hosts[Math.floor(which * data.hosts.length)];
    if (!host) return null;
    const field = what < 0.5 ? 'name' : 'address';
    const change = { record: `hosts/${host.id} ${field}`, before: String(host[field]), after: name };
    const login = field === 'address' ? { port: portOf(name), ...secretsOf('hosts', name) } : {};
    Object.assign(host, { [field]: name, ...login, updatedAt: Date.now() });
    if (host.proxyAddress && what < 0.3) host.proxyAddress = `address-${name}`;
    const encrypted = await engine.encryptSyncData(password, JSON.stringify(data));
    const next: SyncEnvelope = {
      version: envelope.version + 1,
      device: 'old',
      deviceId: 'old',
      updatedAt: Date.now(),
      envelopeSha256: await sha256(encrypted),
      data: encrypted,
    };
    return engine.uploadSyncRemote(config, next, remote).then(
      () => change,
      () => null,
    );
  }
  throw new Error('No password opens the cloud.');
}
