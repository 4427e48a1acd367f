import type { Credential } from '#core/credentials/credential-records.ts';
import { FormPage } from '#ui/controls/form-page.tsx';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { CredentialNameFields } from './credential-name-fields.tsx';
import { useCredentialForm } from './use-credential-form.ts';

/** Adds a user name with its password, or edits the one given. */
export function PasswordCredentialForm({ credential }: { credential?: Credential }) {
  const { t } = useTranslation('credentials');
  const form = useCredentialForm('password', credential);
  return (
    <FormPage
      title={t(credential ? 'form.editPassword' : 'form.addPassword')}
      form={form}
      canSave={form.canSave && form.username.trim() !== ''}
      onSave={() => form.save(navigation.back)}
      onBack={navigation.back}
    >
      <CredentialNameFields form={form} namePlaceholder={t('form.nameExample')} usernameRequired>
        <InlineField
          label={t('fields.password')}
          required
          secureTextEntry
          editable={!form.loadingSecrets}
          value={form.password}
          onChangeText={(password) => form.change({ password })}
          placeholder={t(form.loadingSecrets ? 'form.loadingPassword' : 'form.passwordPlaceholder')}
          returnKeyType="done"
        />
      </CredentialNameFields>
    </FormPage>
  );
}
