/*
 * Lists saved credentials in an action sheet, one action each, and hands the pressed one to the
 * caller. It keeps no state: visibility and selection come from the props.
 */
import { Check, KeyRound, LockKeyhole } from 'lucide-react';
import type { Credential } from '../core/credentials/credential-records.ts';
import { ActionSheet } from '../ui/controls/action-sheet.tsx';
import { useTranslation } from '../ui/language/use-translation.ts';

interface CredentialPickerSheetProps {
  visible: boolean;
  credentials: readonly Credential[];
  /**
   * If it matches no credential, no row gets the check mark.
   */
  selectedCredentialId: string;
  onSelect: (credential: Credential) => void;
  onClose: () => void;
}

export function CredentialPickerSheet({
  visible,
  credentials,
  selectedCredentialId,
  onSelect,
  onClose,
}: CredentialPickerSheetProps) {
  const { t } = useTranslation('credentials');
  return (
    <ActionSheet
      visible={visible}
      title={t('selectTitle')}
      onClose={onClose}
      actions={credentials.map((credential) => {
        // Everything but a private key is shown as a password. The check mark takes the place of
        // the type's icon, so the detail names the type in words.
        const isKey = credential.authType === 'privateKey';
        const type = t(isKey ? 'types.privateKey' : 'types.password');
        return {
          key: credential.id,
          label: credential.name,
          detail: `${credential.username || t('values.noUsername')} · ${type}`,
          icon: credential.id === selectedCredentialId ? Check : isKey ? KeyRound : LockKeyhole,
          onPress: () => onSelect(credential),
        };
      })}
    />
  );
}
