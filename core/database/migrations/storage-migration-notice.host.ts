/*
 * Decides whether the user still has to hear about lost secrets, by comparing the stored migration
 * result with the stored acknowledgement. Both carry migratedAt, which ties an acknowledgement to
 * one run.
 */
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { localPlaintextMigrationResultKey, type PlaintextMigrationResult } from './secret-migration.ts';

const acknowledgementKey = 'local_plaintext_migration_notice_ack_v1';

interface Acknowledgement {
  migratedAt: number;
  acknowledgedAt: number;
}

/** The migration whose loss of secrets the user has not been told of yet. */
export async function getPendingStorageMigrationNotice(): Promise<PlaintextMigrationResult | null> {
  const database = await openVelmoraDatabase();
  const [result, acknowledgement] = await Promise.all([
    getJSONValue<PlaintextMigrationResult | null>(database, localPlaintextMigrationResultKey, null),
    getJSONValue<Acknowledgement | null>(database, acknowledgementKey, null),
  ]);
  // Without an acknowledgement the comparison is with undefined, so a loss is pending. A result
  // from 1000 acknowledged as 1000 is done; one from 2000 would be pending again.
  const isPending = result && result.discarded > 0 && acknowledgement?.migratedAt !== result.migratedAt;
  return isPending ? result : null;
}

export async function acknowledgeStorageMigrationNotice({
  migratedAt,
}: PlaintextMigrationResult): Promise<void> {
  const acknowledgement: Acknowledgement = { migratedAt, acknowledgedAt: Date.now() };
  await setJSONValue(await openVelmoraDatabase(), acknowledgementKey, acknowledgement);
}
