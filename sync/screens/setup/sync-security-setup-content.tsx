import { AutomaticSection } from '#sync/screens/connection/automatic-section.tsx';
import type { DraftProps } from '#sync/screens/connection/draft.ts';
import { FieldGroup } from '#sync/screens/connection/field-group.tsx';
import { SecretField } from '#sync/screens/connection/secret-field.tsx';
import { SyncSection } from '#sync/screens/sync-section.tsx';
import type { UnlockFieldsProps } from '#sync/screens/unlock-fields.tsx';
import { SettingsToggleRow } from '#ui/controls/settings-toggle-row.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './setup-step.module.css';
import { StepHeading } from './step-heading.tsx';

interface SyncSecuritySetupContentProps extends UnlockFieldsProps {
  connection: DraftProps;
  /** The cloud's data has a password already: the user enters that one, once. */
  isExisting: boolean;
  confirmation: string;
  onConfirmationChange: (text: string) => void;
}

export function SyncSecuritySetupContent({
  connection,
  isExisting,
  passphrase,
  onPassphraseChange,
  confirmation,
  onConfirmationChange,
  remember,
  onRememberChange,
  onSubmit,
}: SyncSecuritySetupContentProps) {
  const { t } = useTranslation('sync');
  const differs = confirmation !== '' && confirmation !== passphrase;
  return (
    <>
      <StepHeading
        title={t(isExisting ? 'settings.setup.existingPasswordTitle' : 'settings.setup.securityTitle')}
        description={t(
          isExisting ? 'settings.setup.existingPasswordDescription' : 'settings.setup.securityDescription',
        )}
      />
      <SyncSection title={t('settings.sections.security')}>
        <FieldGroup>
          <SecretField
            label={t('settings.syncPassword')}
            required
            placeholder={t(
              isExisting
                ? 'settings.setup.existingPasswordPlaceholder'
                : 'settings.initialPasswordPlaceholder',
            )}
            value={passphrase}
            onChangeText={onPassphraseChange}
            returnKeyType={isExisting ? 'done' : 'next'}
            onSubmitEditing={() => isExisting && onSubmit()}
          />
          {!isExisting && (
            <SecretField
              label={t('settings.confirmSyncPassword')}
              required
              placeholder={t('settings.confirmPasswordPlaceholder')}
              error={differs ? t('settings.validation.passphraseMismatch') : undefined}
              value={confirmation}
              onChangeText={onConfirmationChange}
              returnKeyType="done"
              onSubmitEditing={onSubmit}
            />
          )}
          <SettingsToggleRow
            title={t('settings.rememberPassword')}
            value={remember}
            onValueChange={onRememberChange}
          />
        </FieldGroup>
        <Text as="p" className={styles.hint}>
          {t(isExisting ? 'settings.setup.existingPasswordHint' : 'settings.setup.passwordWarning')}
        </Text>
        {isExisting && (
          <Text as="p" className={styles.hint}>
            {t('settings.setup.forgottenPassword')}
          </Text>
        )}
      </SyncSection>
      <AutomaticSection {...connection} />
    </>
  );
}
