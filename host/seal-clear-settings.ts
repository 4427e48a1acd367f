import { sealClearAIKeys } from '#ai/settings/ai-settings-record.ts';
import { setJSONValue } from '#core/database/json-values.ts';
import { noteLeftovers, sealPlaintextSecrets } from '#core/database/migrations/seal-plaintext-secrets.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { reportError } from '#core/errors/report-error.ts';
import { withLocalDataAccess } from '#core/local-data/local-data-queue.ts';
import { readSharedSettings, sharedSettingsKey } from '#core/local-data/shared-settings.ts';
import { sealClearZorvaneSecrets } from '#session/bastion/zorvane-settings-record.ts';

/**
 * Earlier versions kept the secrets of settings in clear. While they can't be sealed they stay readable, and the next start
 * tries again. Other devices have nothing to learn from it.
 */
export async function sealClearSettings(): Promise<void> {
  try {
    const database = await openVelmoraDatabase();
    const hasSealed = await withLocalDataAccess(() =>
      database.transaction(async (handle) => {
        const stored = await readSharedSettings(handle);
        const sealed = await sealClearZorvaneSecrets(handle, await sealClearAIKeys(handle, stored));
        if (sealed === stored) return false;
        await setJSONValue(handle, sharedSettingsKey, sealed);
        await noteLeftovers(handle);
        return true;
      }),
    );
    if (hasSealed) await sealPlaintextSecrets(database);
  } catch (error) {
    reportError(error);
  }
}
