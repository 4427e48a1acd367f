/*
 * Draws the sign-in part of a host form: the mode, the user name, and the extra field that the
 * mode needs. Nothing typed is kept here; each edit goes as a partial change into the draft of the
 * form object, and the new value comes back from there. A pick in the credential sheet goes
 * straight to the form's takeCredential, which sets the mode and the id together.
 */
import { useState } from 'react';
import { CredentialPickerSheet } from '#hosts/credentials/credential-picker-sheet.tsx';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { SegmentedSettingRow } from '#ui/controls/segmented-setting-row.tsx';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { FormRows } from '#ui/form/host-form-card.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import type { HostForm } from './use-host-form.ts';

/** How the user signs in to an SSH server. */
export function HostLoginCard({ form }: { form: HostForm }) {
  const { t } = useTranslation('hosts');
  const { draft, change, field, credentials, storedSecrets } = form;
  const [isChoosing, setIsChoosing] = useState(false);
  // Undefined when the chosen id is not in the list, as while the credentials are still loading.
  // The row then shows the no-selection text.
  const credential = credentials.find(({ id }) => id === draft.credentialId);
  // The credential's user name is only a placeholder and is not written into the draft. While the
  // draft holds no password, the stored one fills the field; an emptied field is '' and stays
  // empty, because ?? does not fall back on it.
  return (
    <>
      <FormRows>
        <SegmentedSettingRow
          label={t('form.auth')}
          value={draft.authMode}
          onChange={(authMode) => change({ authMode })}
          options={[
            { value: 'manual', label: t('form.manual') },
            { value: 'credential', label: t('form.credential') },
            { value: 'passwordless', label: t('form.passwordless') },
          ]}
        />
        <InlineField
          label={t('form.username')}
          {...field('username')}
          placeholder={
            (draft.authMode === 'credential' && credential?.username) || t('form.usernamePlaceholder')
          }
        />
        {draft.authMode === 'manual' && (
          <InlineField
            label={t('form.password')}
            secureTextEntry
            value={draft.password ?? storedSecrets.password ?? ''}
            onChangeText={(password) => change({ password })}
            placeholder={t('form.optional')}
          />
        )}
        {draft.authMode === 'credential' && (
          <SelectionFieldRow
            label={t('form.credentialField')}
            required
            value={credential?.name ?? t('form.noSelection')}
            onPress={() => setIsChoosing(true)}
          />
        )}
      </FormRows>
      <CredentialPickerSheet
        visible={isChoosing}
        selectedCredentialId={draft.credentialId}
        onSelect={form.takeCredential}
        onClose={() => setIsChoosing(false)}
      />
    </>
  );
}
