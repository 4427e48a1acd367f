import { useState } from 'react';
import type { Credential } from '#core/credentials/credential-records.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { GroupedSection } from '#ui/controls/card.tsx';
import { FormPage } from '#ui/controls/form-page.tsx';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { CredentialNameFields } from './credential-name-fields.tsx';
import { PrivateKeyText } from './private-key-text.tsx';
import { PublicKeyCard } from './public-key-card.tsx';
import { useCredentialForm } from './use-credential-form.ts';

/** Adds a key that the user has, or edits the credential given. */
export function PrivateKeyCredentialForm({ credential }: { credential?: Credential }) {
  const { t } = useTranslation('credentials');
  const form = useCredentialForm('privateKey', credential);
  const { privateKey, passphrase, loadingSecrets } = form;
  const [lastPickedName, setLastPickedName] = useState('');
  const publicKey = (loadingSecrets || privateKey.trim()) && (
    <PublicKeyCard privateKey={privateKey} passphrase={passphrase} />
  );

  return (
    <FormPage
      title={t(credential ? 'form.editPrivateKey' : 'form.importPrivateKey')}
      form={form}
      canSave={form.canSave}
      onSave={() => form.save(navigation.back)}
      onBack={navigation.back}
    >
      <CredentialNameFields form={form} namePlaceholder={t('form.keyNameExample')} />
      {/* A saved key is mostly opened for its public half. */}
      {credential && publicKey}
      <PrivateKeyText
        value={privateKey}
        loading={loadingSecrets}
        concealed={form.keyIsStored && privateKey !== ''}
        onChange={(text) => form.change({ privateKey: text })}
        onPick={({ text, name }) => {
          const pickedName = name || t('errors.importedKeyName');
          setLastPickedName(pickedName);
          // Over a slow line the user may have typed a name before the file arrives.
          form.setDraft((now) => {
            const hasOwnName = now.name.trim() !== '' && now.name !== lastPickedName;
            return { ...now, privateKey: text, ...(!hasOwnName && { name: pickedName }) };
          });
        }}
        onError={(error) => form.setMessage(translateError(error))}
      />
      <GroupedSection>
        <InlineField
          label={t('fields.passphrase')}
          secureTextEntry
          editable={!loadingSecrets}
          value={passphrase}
          onChangeText={(text) => form.change({ passphrase: text })}
          hint={t('form.passphrasePlaceholder')}
          returnKeyType="done"
        />
      </GroupedSection>
      {!credential && publicKey}
    </FormPage>
  );
}
