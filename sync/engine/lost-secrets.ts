import { accountChanged } from '#core/account/account-changes.ts';
import {
  notifyCloudSyncConfigChanged,
  notifyCloudSyncScheduleChanged,
} from '#core/cloud-sync/cloud-sync-changes.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { notifyCloudSyncDataApplied } from '#core/local-data/local-change-events.ts';
import { enqueueSyncOperation } from './operation-queue.ts';

/** By what a secret's name begins with. What else there is, nobody has typed. */
const kinds = {
  host_secrets: 'hosts',
  credential_secrets: 'credentials',
  network_proxies: 'proxies',
  ai: 'assistant',
  zorvane: 'bastions',
  official_account: 'account',
  cloud_sync: 'sync',
} as const;

export type LostKind = (typeof kinds)[keyof typeof kinds];

let isPostponed = false;

/** Asks about lost secrets only who comes across them, until the next start. */
export async function postponeLostSecrets(): Promise<void> {
  isPostponed = true;
}

/** How many records of each kind have secrets whose key is gone. `isUnasked`: the user wants something else. */
export async function countLostSecrets(isUnasked: boolean): Promise<Partial<Record<LostKind, number>>> {
  if (isUnasked && isPostponed) return {};
  const { secrets } = await openVelmoraDatabase();
  const owners = new Set((await secrets.listLost()).map((name) => name.split('/').slice(0, 2).join('/')));
  // Former snapshots, for merges.
  owners.delete('cloud_sync/kept');
  const found = Object.groupBy(owners, (owner) => owner.split('/')[0] ?? '');
  return Object.fromEntries(
    Object.entries(kinds).flatMap(([name, kind]) => (found[name] ? [[kind, found[name].length]] : [])),
  );
}

/** Forgets the lost secrets. The next ones get a new key. Sync brings back what others have. */
export const giveUpLostSecrets = (): Promise<void> =>
  enqueueSyncOperation('saving', false, async () => {
    const database = await openVelmoraDatabase();
    await database.transaction(async ({ secrets }) => secrets.giveUp(await secrets.listLost()));
    accountChanged.emit();
    notifyCloudSyncDataApplied();
    notifyCloudSyncConfigChanged();
    notifyCloudSyncScheduleChanged();
  });
