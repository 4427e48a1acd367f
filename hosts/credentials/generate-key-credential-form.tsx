import { useRef, useState } from 'react';
import type { GeneratedKeyType } from '#contract/ssh/keys.ts';
import type { Credential } from '#core/credentials/credential-records.ts';
import { generateManagedSSHKey } from '#core/credentials/ssh-key-tools.ts';
import { FormPage } from '#ui/controls/form-page.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { CredentialNameFields } from './credential-name-fields.tsx';
import { SelectionCards } from './selection-cards.tsx';
import { type Algorithm, useCredentialForm } from './use-credential-form.ts';

const usualAlgorithm: Algorithm = { family: 'ed25519', ecdsa: 'ecdsa-256', rsa: 'rsa-2048' };

const defaultNames: Record<GeneratedKeyType, string> = {
  ed25519: 'Velmora ED25519',
  'ecdsa-256': 'Velmora ECDSA P-256',
  'ecdsa-384': 'Velmora ECDSA P-384',
  'rsa-2048': 'Velmora RSA 2048',
  'rsa-4096': 'Velmora RSA 4096',
};

/** Makes a key pair. Afterwards the credential itself shows, with the public key to put on servers. */
export function GenerateKeyCredentialForm() {
  const { t } = useTranslation('credentials');
  const form = useCredentialForm('privateKey');
  const { algorithm = usualAlgorithm } = form;
  const { family, ecdsa, rsa } = algorithm;
  const choose = (chosen: Partial<Algorithm>) => form.change({ algorithm: { ...algorithm, ...chosen } });
  const [isNamed, setIsNamed] = useState(false);
  const type = { ed25519: 'ed25519', ecdsa, rsa }[family] as GeneratedKeyType;
  // An earlier page may have left a name.
  const name = isNamed || form.name ? form.name : defaultNames[type];

  // The next try saves the key that could not be saved, not another one.
  const generated = useRef<Partial<Record<GeneratedKeyType, string>>>({});
  const generate = async () => {
    generated.current[type] ??= (await generateManagedSSHKey(type)).privateKey;
    return { name, privateKey: generated.current[type] };
  };
  const showSaved = (saved: Credential | null) =>
    navigation.replace('/credential-form', { credentialId: saved?.id });

  return (
    <FormPage
      title={t('form.generateKey')}
      form={form}
      canSave={name.trim() !== ''}
      onSave={() => form.save(showSaved, generate)}
      onBack={navigation.back}
    >
      <CredentialNameFields
        form={{
          name,
          username: form.username,
          change(texts) {
            if (texts.name !== undefined) setIsNamed(true);
            form.change(texts);
          },
        }}
        namePlaceholder={defaultNames.ed25519}
      />
      <SelectionCards
        label={t('form.generateKey')}
        value={family}
        onChange={(chosen) => choose({ family: chosen })}
        options={[
          { value: 'ed25519', title: 'ED25519', detail: t('form.recommended') },
          { value: 'ecdsa', title: 'ECDSA', detail: t('form.ellipticCurve') },
          { value: 'rsa', title: 'RSA', detail: t('form.traditional') },
        ]}
      />
      {family === 'ecdsa' && (
        <SelectionCards
          label="ECDSA"
          sideBySide
          value={ecdsa}
          onChange={(chosen) => choose({ ecdsa: chosen })}
          options={[
            { value: 'ecdsa-256', title: 'P-256', detail: t('form.bits', { count: 256 }) },
            { value: 'ecdsa-384', title: 'P-384', detail: t('form.bits', { count: 384 }) },
          ]}
        />
      )}
      {family === 'rsa' && (
        <SelectionCards
          label="RSA"
          sideBySide
          value={rsa}
          onChange={(chosen) => choose({ rsa: chosen })}
          options={[
            { value: 'rsa-2048', title: t('form.bits', { count: 2048 }), detail: t('form.standard') },
            { value: 'rsa-4096', title: t('form.bits', { count: 4096 }), detail: t('form.moreSecure') },
          ]}
        />
      )}
    </FormPage>
  );
}
