import { SettingsToggleRow } from '#ui/controls/settings-toggle-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { FieldGroup } from './connection/field-group.tsx';
import { SecretField } from './connection/secret-field.tsx';

export interface UnlockFieldsProps {
  passphrase: string;
  onPassphraseChange: (text: string) => void;
  remember: boolean;
  onRememberChange: (remember: boolean) => void;
  /** Only with a password. */
  onSubmit: () => void;
}

export function UnlockFields({
  passphrase,
  onPassphraseChange,
  remember,
  onRememberChange,
  onSubmit,
}: UnlockFieldsProps) {
  const { t } = useTranslation('sync');
  return (
    <FieldGroup>
      <SecretField
        label={t('settings.syncPassword')}
        required
        placeholder={t('settings.setup.existingPasswordPlaceholder')}
        value={passphrase}
        onChangeText={onPassphraseChange}
        returnKeyType="done"
        onSubmitEditing={() => passphrase !== '' && onSubmit()}
      />
      <SettingsToggleRow
        title={t('settings.rememberPassword')}
        value={remember}
        onValueChange={onRememberChange}
      />
    </FieldGroup>
  );
}
