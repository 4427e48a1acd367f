/*
 * Offers the actions for one host in a sheet: opening a session, editing and deleting. The parent
 * component decides which host is shown and clears it to close the sheet, while a local copy keeps
 * the last host for the closing animation. Opening is handed back to the parent, editing goes to
 * the form route, and deleting asks first and reports a failure in a second alert.
 */
import { Pencil, SquareTerminal, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { translateError } from '../core/errors/translate-error.ts';
import type { Host } from '../core/hosts/host.ts';
import { deleteHost } from '../core/hosts/host-store.ts';
import { i18n } from '../core/localization/i18n.ts';
import { platform } from '../platform/platform.ts';
import { ActionSheet, type ActionSheetAction } from '../ui/controls/action-sheet.tsx';
import { useTranslation } from '../ui/language/use-translation.ts';
import { navigation } from '../ui/navigation/navigation.ts';
import { protocolLabel } from './host-list-model.ts';

interface HostActionSheetProps {
  /** Null: the sheet is closed. */
  host: Host | null;
  onOpen: (host: Host) => void;
  onClose: () => void;
}

export function HostActionSheet({ host, onOpen, onClose }: HostActionSheetProps) {
  const { t } = useTranslation('hosts');
  // The sheet keeps its content while it slides away.
  const [shown, setShown] = useState(host);
  // Setting state while rendering makes React render again at once with the new host. The
  // comparison stops this from repeating, and null is skipped so that the title and actions of the
  // last host stay.
  if (host && host !== shown) setShown(host);
  return (
    <ActionSheet
      visible={host !== null}
      title={shown?.name ?? ''}
      actions={shown ? hostActions(shown) : []}
      onClose={onClose}
    />
  );

  function hostActions(target: Host): ActionSheetAction[] {
    const open: ActionSheetAction = {
      key: 'new-session',
      label: t('actions.openSession', { protocol: protocolLabel(target.protocol) }),
      icon: SquareTerminal,
      onPress: () => onOpen(target),
    };
    // A serial host gets no action for opening a session; editing and deleting are there for every
    // host.
    return [
      ...(target.protocol === 'serial' ? [] : [open]),
      {
        key: 'edit',
        label: t('actions.edit'),
        icon: Pencil,
        onPress: () => navigation.push('/host-form', { hostId: target.id }),
      },
      {
        key: 'delete',
        label: t('actions.delete'),
        icon: Trash2,
        tone: 'danger',
        onPress: () => confirmDelete(target),
      },
    ];
  }
}

/**
 * Runs outside the component, so the texts come from i18n directly instead of from the hook.
 */
async function confirmDelete({ id, name }: Host): Promise<void> {
  const choice = await platform().alerts.show({
    title: i18n.t('hosts:confirmations.deleteTitle'),
    message: i18n.t('hosts:confirmations.deleteDescription', { name }),
    buttons: [
      { id: 'cancel', label: i18n.t('common:actions.cancel'), role: 'cancel' },
      { id: 'delete', label: i18n.t('common:actions.delete'), role: 'destructive' },
    ],
    dismissible: true,
  });
  // Anything but the delete button ends here, including closing the alert without pressing a
  // button.
  if (choice !== 'delete') return;
  try {
    await deleteHost(id);
  } catch (error) {
    // The error is caught and shown here because the sheet's action doesn't wait for this promise.
    await platform().alerts.show({
      title: i18n.t('common:states.failed'),
      message: translateError(error),
      buttons: [{ id: 'close', label: i18n.t('common:actions.close'), role: 'cancel' }],
      dismissible: true,
    });
  }
}
