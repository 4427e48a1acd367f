import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { accountChanged } from './account-changes.ts';
import {
  deleteOfficialAccount,
  hasOfficialAccount,
  type OfficialAccount,
  readOfficialAccount,
  writeOfficialAccount,
} from './official-account-record.ts';

/** Null when signed out. A record that lacks something needed counts as that. */
export async function getOfficialAccount(): Promise<OfficialAccount | null> {
  const database = await openVelmoraDatabase();
  return (await hasOfficialAccount(database)) ? database.transaction(readOfficialAccount) : null;
}

export async function saveOfficialAccount(account: OfficialAccount): Promise<void> {
  const database = await openVelmoraDatabase();
  await database.transaction((handle) => writeOfficialAccount(handle, account));
  accountChanged.emit();
}

export async function clearOfficialAccount(): Promise<void> {
  const database = await openVelmoraDatabase();
  await database.transaction(deleteOfficialAccount);
  accountChanged.emit();
}

/**
 * For what comes back from a server after a while: the change sees who is signed in by now, so that it can't bring
 * back an account that has signed out. Nothing is written when it returns what it was given.
 */
export async function changeOfficialAccount(
  change: (account: OfficialAccount | null) => OfficialAccount | null,
): Promise<OfficialAccount | null> {
  const database = await openVelmoraDatabase();
  const { before, after } = await database.transaction(async (handle) => {
    const stored = await readOfficialAccount(handle);
    const changed = change(stored);
    if (changed !== stored) {
      await (changed ? writeOfficialAccount(handle, changed) : deleteOfficialAccount(handle));
    }
    return { before: stored, after: changed };
  });
  if (after !== before) accountChanged.emit();
  return after;
}
