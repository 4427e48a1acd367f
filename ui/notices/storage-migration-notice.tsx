import { useEffect } from 'react';
import type { PlaintextMigrationResult } from '#core/database/migrations/secret-migration.ts';
import {
  acknowledgeStorageMigrationNotice,
  getPendingStorageMigrationNotice,
} from '#core/database/migrations/storage-migration-notice.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { confirmAction } from '#ui/alerts/confirm-action.ts';
import { useAppI18n } from '#ui/language/app-i18n-provider.tsx';
import { navigation } from '#ui/navigation/navigation.ts';

/** Once in a run, also when the language changes meanwhile. */
let wasShown = false;

/** Tells after an upgrade which secrets are gone, and how they come back. */
export function StorageMigrationNotice() {
  const { resolvedLanguage } = useAppI18n();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a failed check is tried again in the new language.
  useEffect(() => {
    let isCurrent = true;
    getPendingStorageMigrationNotice().then(
      (result) => {
        if (!result || !isCurrent || wasShown) return;
        wasShown = true;
        void tell(result);
      },
      (error) => console.error('[storage-migration] failed to load recovery notice', error),
    );
    return () => {
      isCurrent = false;
    };
  }, [resolvedLanguage]);
  return null;
}

async function tell(result: PlaintextMigrationResult): Promise<void> {
  const wantsSync = await confirmAction({
    title: i18n.t('storageMigration:title'),
    message: i18n.t('storageMigration:description'),
    confirmLabel: i18n.t('storageMigration:openSync'),
    cancelLabel: i18n.t('storageMigration:later'),
    isDestructive: false,
    dismissible: false,
  });
  acknowledgeStorageMigrationNotice(result).catch((error) =>
    console.error('[storage-migration] failed to acknowledge recovery notice', error),
  );
  if (wantsSync) navigation.push('/sync');
}
