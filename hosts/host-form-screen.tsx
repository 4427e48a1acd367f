/*
 * Lays out the form for adding or editing a host, with the sheets for picking a saved credential
 * and for importing a private key. The draft, the list of credentials and the saving come from the
 * form hook; this component only keeps which sheet is open. Each field shows a value from the
 * draft and hands back a changed draft, and the chosen way of signing in decides which fields
 * follow the username. Both sheets report their credential to the same function of the hook, so a
 * picked and a newly imported one take the same path.
 */
import { FileKey } from 'lucide-react';
import { useState } from 'react';
import type { Host } from '../core/hosts/host.ts';
import { Button } from '../ui/controls/button.tsx';
import { GroupedSection } from '../ui/controls/card.tsx';
import { CompactSegmentedControl } from '../ui/controls/compact-segmented-control.tsx';
import { FormPage } from '../ui/controls/form-page.tsx';
import { InlineField } from '../ui/controls/inline-field.tsx';
import { SelectionFieldRow } from '../ui/controls/selection-field-row.tsx';
import { SettingsRowDivider } from '../ui/controls/settings-row.tsx';
import { Text } from '../ui/controls/text.tsx';
import { useTranslation } from '../ui/language/use-translation.ts';
import { CredentialPickerSheet } from './credential-picker-sheet.tsx';
import { isPort, withAddress } from './host-form-draft.ts';
import styles from './host-form-screen.module.css';
import { PrivateKeySheet } from './private-key-sheet.tsx';
import { useHostForm } from './use-host-form.ts';

interface HostFormScreenProps {
  /** Null: a new one. */
  host: Host | null;
  /**
   * Used for going back from the page, and also given to the form hook.
   */
  onClose: () => void;
}

export function HostFormScreen({ host, onClose }: HostFormScreenProps) {
  const { t } = useTranslation('hosts');
  const { t: toolText } = useTranslation('tools');
  const { t: credentialText } = useTranslation('credentials');
  // The host is handed over as it was loaded; edits live in the hook's draft and don't touch this
  // object.
  const form = useHostForm(host, onClose);
  // Every change passes a complete draft, spread from the current one, so a field must not pass
  // its own value alone. The address goes through withAddress, because typing it may change the
  // name too.
  const { draft, change, credentials } = form;
  // One value for both sheets, so they can't be open at the same time; null means that neither is.
  const [sheet, setSheet] = useState<'credentials' | 'private key' | null>(null);
  const closeSheet = () => setSheet(null);
  // Undefined when nothing is chosen or when the list doesn't hold the chosen id. The row then
  // shows the text for no selection, even though the draft may still carry an id.
  const credential = credentials.find(({ id }) => id === draft.credentialId);

  // The port shows its error only once something is typed: '65536' is marked, while an empty field
  // is not, although isPort refuses both. The password falls back to the stored one only while the
  // draft has null, so a field that the user has emptied stays empty. Switching the way of signing
  // in changes nothing else in the draft, so a typed password is there again after switching back.
  // With no credentials the selection row is disabled, but importing a key stays possible and is
  // the way to get a first one from here.
  return (
    <>
      <FormPage
        title={t(host ? 'form.edit' : 'form.add')}
        message={form.message}
        saving={form.saving}
        canSave={form.canSave}
        onSave={form.save}
        onBack={onClose}
      >
        <GroupedSection>
          <InlineField
            label={t('form.name')}
            required
            value={draft.name}
            onChangeText={(name) => change({ ...draft, name })}
            placeholder={t('form.namePlaceholder')}
          />
        </GroupedSection>

        <GroupedSection>
          <InlineField
            label={t('form.host')}
            required
            value={draft.address}
            onChangeText={(address) => change(withAddress(draft, address))}
            placeholder={t('form.hostPlaceholder')}
            inputMode="url"
            autoCapitalize="none"
            autoCorrect="off"
          />
          <SettingsRowDivider long />
          <InlineField
            label={t('form.port')}
            required
            value={draft.port}
            onChangeText={(port) => change({ ...draft, port })}
            error={
              draft.port.trim() && !isPort(draft.port) ? toolText('portForwarding.invalidPort') : undefined
            }
            placeholder="22"
            inputMode="numeric"
          />
        </GroupedSection>

        <GroupedSection>
          <div className={styles.choice}>
            <Text className={styles.choiceLabel}>{t('form.auth')}</Text>
            <CompactSegmentedControl
              accessibilityLabel={t('form.auth')}
              fullWidth
              value={draft.authMode}
              onChange={(authMode) => change({ ...draft, authMode })}
              options={[
                { value: 'manual', label: t('form.manual') },
                { value: 'credential', label: t('form.credential') },
                { value: 'passwordless', label: t('form.passwordless') },
              ]}
            />
          </div>
          <SettingsRowDivider long />
          <InlineField
            label={t('form.username')}
            value={draft.username}
            onChangeText={(username) => change({ ...draft, username })}
            placeholder={t('form.usernamePlaceholder')}
            autoCapitalize="none"
            autoCorrect="off"
          />
          {draft.authMode === 'manual' && (
            <>
              <SettingsRowDivider long />
              <InlineField
                label={t('form.password')}
                secureTextEntry
                value={draft.password ?? form.storedPassword}
                onChangeText={(password) => change({ ...draft, password })}
                placeholder={t('form.optional')}
                autoCapitalize="none"
                autoCorrect="off"
              />
            </>
          )}
          {draft.authMode === 'credential' && (
            <>
              <SettingsRowDivider long />
              <SelectionFieldRow
                label={t('form.credentialField')}
                required
                value={credential?.name ?? t('form.noSelection')}
                disabled={credentials.length === 0}
                onPress={() => setSheet('credentials')}
              />
              <SettingsRowDivider long />
              <Button
                variant="ghost"
                icon={FileKey}
                className={styles.import}
                onClick={() => setSheet('private key')}
              >
                {credentialText('actions.importKey')}
              </Button>
            </>
          )}
        </GroupedSection>
      </FormPage>
      <CredentialPickerSheet
        visible={sheet === 'credentials'}
        credentials={credentials}
        selectedCredentialId={draft.credentialId}
        onSelect={form.takeCredential}
        onClose={closeSheet}
      />
      <PrivateKeySheet
        visible={sheet === 'private key'}
        suggestedName={draft.name.trim()}
        onSaved={form.takeCredential}
        onClose={closeSheet}
      />
    </>
  );
}
