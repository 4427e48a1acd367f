/*
 * Measures what syncing a large library costs the host: processor time of a check without news,
 * and the time to upload or apply one changed host. Two devices share one cloud place; this
 * process is the measured one, and the other makes the changes that it has to download. Each place
 * is set up and measured in turn on the same library, so the second starts with what the first
 * left. Each measured sync must report the action expected of it, or the bench stops.
 */
import { execFile } from 'node:child_process';
import { chmod, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { EngineSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { replaceCredentials } from '#core/credentials/synced-credentials.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { saveHost } from '#core/hosts/host-store.host.ts';
import { saveKnownHost } from '#core/hosts/known-host-store.ts';
import { replaceHosts } from '#core/hosts/synced-hosts.ts';
import { i18n } from '#core/localization/i18n.ts';
import { exampleCredentials, exampleHosts } from '#lab/example-library.ts';
import { type Lab, openLab } from '#lab/lab.ts';
import { type SyncDevice, startSyncDevice } from '#lab/sync-devices.ts';
import { meetServer, type SyncPlaceName, startSyncPlaces } from '#lab/sync-places.ts';
import { autoSyncCloud } from '#sync/engine/automatic-sync.ts';
import { saveSyncConfiguration } from '#sync/engine/save-configuration.ts';
import { openLinkedHost } from './linked-host.ts';
import { median, type Row } from './row.ts';

const run = promisify(execFile);
/**
 * Odd, so that the median is one real round.
 */
const rounds = 9;
/**
 * One check is too short for the processor's clock, so the cost is averaged over this many.
 */
const checks = 40;

/** A library of 5,000 hosts and 1,000 keys, as the host syncs it. */
export async function rows(): Promise<Row[]> {
  const lab = await openLab();
  const places = await startSyncPlaces(lab);
  const folder = await mkdtemp(join(tmpdir(), 'velmora-bench-'));
  const host = await openLinkedHost();
  await i18n.changeLanguage('en-US');
  const other = await startSyncDevice(folder);
  try {
    // The credentials go in before the hosts that were made from them, both in one transaction.
    await (await openVelmoraDatabase()).transaction(async (handle) => {
      const credentials = exampleCredentials(1000);
      await replaceCredentials(handle, credentials);
      await replaceHosts(handle, exampleHosts(5000, credentials));
    });
    const results: Row[] = [];
    for (const name of ['github', 'sftp'] as const) {
      results.push(...(await measurePlace(name, await places.open(name, 'bench'), other, lab)));
    }
    return results;
  } finally {
    // The devices stop before the places and the lab they talk to, and the folder goes last.
    await other.kill();
    await host.close();
    await places.close();
    await lab.close();
    await rm(folder, { recursive: true });
  }
}

async function measurePlace(
  name: SyncPlaceName,
  config: EngineSyncConfig,
  other: SyncDevice,
  lab: Lab,
): Promise<Row[]> {
  const request = { config: { ...config, ownerAccountId: 'local' }, passphrase: 'pw', remember: true };
  // Both devices have to know the place's server before either of them syncs with it.
  await meetServer(config, saveKnownHost);
  await meetServer(config, (key) => other.call('#core/hosts/known-host-store.ts', 'saveKnownHost', key));
  // This device uploads first, as the other one's set-up downloads what it finds there.
  const { remote } = await saveSyncConfiguration({ ...request, action: 'upload' });
  await other.call('#sync/engine/save-configuration.ts', 'saveSyncConfiguration', {
    ...request,
    action: 'download',
  });
  // At a second place it joins the cloud's library with what it has, and uploads the result.
  await autoSyncCloud();
  // The random name makes every save a real change; saving equal data could leave the sync nothing
  // to do.
  const change = (index: number) => ({
    id: `host-${index}`,
    name: `${Math.random()}`,
    address: 'a',
    port: 22,
    authMode: 'manual' as const,
  });
  const times = { up: [] as number[], down: [] as number[] };
  for (let round = 0; round < rounds; round++) {
    // The change goes up from here, and the other device takes it before making its own, so
    // neither meets a conflict. The hosts differ as well: 0 to 8 here, 100 to 108 there.
    await saveHost(change(round));
    times.up.push(await timeOf(autoSyncCloud, 'upload'));
    await other.call('#sync/engine/automatic-sync.ts', 'autoSyncCloud');
    await other.call('#core/hosts/host-store.host.ts', 'saveHost', change(round + 100));
    await other.call('#sync/engine/automatic-sync.ts', 'autoSyncCloud');
    times.down.push(await timeOf(autoSyncCloud, 'download'));
  }
  // A folder's time stamps count in seconds: they are trusted a while after the last change.
  await new Promise((resolve) => setTimeout(resolve, 3500));
  // Takes up whatever is left to settle, outside the measurement, so that the checks below find
  // nothing new.
  await autoSyncCloud();
  const before = process.cpuUsage();
  for (let check = 0; check < checks; check++) await timeOf(autoSyncCloud, 'none');
  // The difference since `before`, in microseconds and for this process alone. 200,000 of user and
  // 40,000 of system time are 240 ms, or 6 ms for each of 40 checks.
  const { user, system } = process.cpuUsage(before);

  const limit = { unit: 'ms', bar: 1, better: 'lower' } as const;
  // Only the SFTP place has a program to compare with; the other is held to a fixed 300 ms.
  const copy = name === 'sftp' ? await timeOfCopy(lab, remote as SyncEnvelope) : null;
  return [
    {
      what: `Check for news, ${name}: processor`,
      ours: (user + system) / 1000 / checks,
      yardstick: 10,
      ...limit,
    },
    { what: `Upload one changed host, ${name}`, ours: median(times.up), yardstick: copy ?? 300, ...limit },
    { what: `Apply one changed host, ${name}`, ours: median(times.down), yardstick: 500, ...limit },
  ];
}

async function timeOf(work: typeof autoSyncCloud, expected: string): Promise<number> {
  const start = performance.now();
  const result = await work();
  // Also throws when the sync returns nothing. Without this, a sync that skipped its work would
  // count as a very fast one.
  if (result?.action !== expected) throw new Error(`The sync did "${result?.action}", not "${expected}".`);
  return performance.now() - start;
}

/** The same file with OpenSSH's own program. */
async function timeOfCopy(lab: Lab, envelope: SyncEnvelope): Promise<number> {
  const file = join(lab.folder, 'envelope');
  // Random bytes in the envelope's length: characters of its JSON, which equal bytes as long as
  // the text is ASCII.
  await promisify(execFile)('sh', [
    '-c',
    `head -c ${JSON.stringify(envelope).length} /dev/urandom > ${file}`,
  ]);
  await chmod(`${lab.folder}/keys/ed25519`, 0o600);
  const port = await lab.start('sshd');
  const options = [
    '-q',
    '-P',
    port,
    '-i',
    `${lab.folder}/keys/ed25519`,
    '-o',
    'StrictHostKeyChecking=no',
    '-o',
    'UserKnownHostsFile=/dev/null',
  ];
  const times: number[] = [];
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    // Each round is a new program with a login of its own, and that is part of the time.
    await run('scp', [...options, file, 'tester@127.0.0.1:copy']);
    times.push(performance.now() - start);
  }
  return median(times);
}
