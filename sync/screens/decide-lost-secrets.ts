import { isSecretLost } from '#core/database/unreadable-secret.ts';
import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import type { LostKind } from '#sync/engine/lost-secrets.ts';
import { countLostSecrets, giveUpLostSecrets, postponeLostSecrets } from '#sync/sync-commands.host.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';

/** Does the work, and once more when a secret whose key is gone stood in its way and the user gives it up. */
export async function withLostSecretsDecision<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    if (!isSecretLost(error) || !(await askAboutLostSecrets())) throw error;
    return work();
  }
}

/** Resolves to whether the user has given them up. `isUnasked`: he has come for something else. */
export async function askAboutLostSecrets(isUnasked = false): Promise<boolean> {
  const counts = Object.entries(await countLostSecrets(isUnasked)) as [LostKind, number][];
  if (counts.length === 0) return false;
  const affected = counts.map(([kind, count]) => `• ${i18n.t(`lostSecrets:kinds.${kind}`, { count })}`);
  const choice = await platform().alerts.show({
    title: i18n.t('lostSecrets:title'),
    message: i18n.t('lostSecrets:description', { affected: affected.join('\n') }),
    buttons: [
      { id: 'later', label: i18n.t('lostSecrets:later'), role: 'cancel' },
      { id: 'giveUp', label: i18n.t('lostSecrets:giveUp'), role: 'destructive' },
    ],
    dismissible: false,
  });
  if (choice === 'later') await postponeLostSecrets();
  if (choice !== 'giveUp') return false;
  try {
    await giveUpLostSecrets();
    return true;
  } catch (error) {
    await showOperationError(i18n.t('lostSecrets:failed'), error);
    return false;
  }
}
