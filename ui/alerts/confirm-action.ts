import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';

interface Confirmation {
  title: string;
  message: string;
  /** Says what happens, in a word or two. */
  confirmLabel: string;
  /** "Cancel", when not given. */
  cancelLabel?: string;
  isDestructive?: boolean;
  /** False: it needs an answer. */
  dismissible?: boolean;
}

/** False also when the user looks away from the question. */
export async function confirmAction({
  title,
  message,
  confirmLabel,
  cancelLabel = i18n.t('common:actions.cancel'),
  isDestructive = true,
  dismissible = true,
}: Confirmation): Promise<boolean> {
  const choice = await platform().alerts.show({
    title,
    message,
    buttons: [
      { id: 'cancel', label: cancelLabel, role: 'cancel' },
      { id: 'confirm', label: confirmLabel, role: isDestructive ? 'destructive' : 'default' },
    ],
    dismissible,
  });
  return choice === 'confirm';
}
