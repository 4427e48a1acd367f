import type { Alert } from '#contract/platform.ts';
import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';

interface Confirmation {
  title: string;
  message: string;
  /** Says what happens, in a word or two. */
  confirmLabel: string;
  isDestructive?: boolean;
  colorScheme?: Alert<string>['colorScheme'];
}

/** False also when the user looks away from the question. */
export async function confirmAction({
  title,
  message,
  confirmLabel,
  isDestructive = true,
  colorScheme,
}: Confirmation): Promise<boolean> {
  const choice = await platform().alerts.show({
    title,
    message,
    buttons: [
      { id: 'cancel', label: i18n.t('common:actions.cancel'), role: 'cancel' },
      { id: 'confirm', label: confirmLabel, role: isDestructive ? 'destructive' : 'default' },
    ],
    dismissible: true,
    colorScheme,
  });
  return choice === 'confirm';
}
