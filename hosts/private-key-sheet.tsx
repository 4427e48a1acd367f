import { FileKey } from 'lucide-react';
import { useState } from 'react';
import type { Credential } from '../core/credentials/credential-records.ts';
import { saveCredential } from '../core/credentials/credential-store.ts';
import { translateError } from '../core/errors/translate-error.ts';
import { platform } from '../platform/platform.ts';
import { AppSheet, AppSheetScrollView } from '../ui/controls/app-sheet.tsx';
import { Button } from '../ui/controls/button.tsx';
import { GroupedSection } from '../ui/controls/card.tsx';
import { TextArea } from '../ui/controls/form-input.tsx';
import { FormMessage } from '../ui/controls/form-message.tsx';
import { InlineField } from '../ui/controls/inline-field.tsx';
import { NavigationAction } from '../ui/controls/navigation-action.tsx';
import { NavigationBar } from '../ui/controls/navigation-bar.tsx';
import { SettingsRowDivider } from '../ui/controls/settings-row.tsx';
import { useTranslation } from '../ui/language/use-translation.ts';
import { pickPrivateKey } from './pick-private-key.ts';
import styles from './private-key-sheet.module.css';

interface PrivateKeySheetProps {
  visible: boolean;
  /** For a key that gets no other name. */
  suggestedName: string;
  onSaved: (credential: Credential) => void;
  onClose: () => void;
}

const emptyKey = { name: '', privateKey: '', passphrase: '' };

/** Saves a pasted or picked key as a credential. What was entered stays when the sheet is closed by accident. */
export function PrivateKeySheet({ visible, suggestedName, onSaved, onClose }: PrivateKeySheetProps) {
  const { t } = useTranslation('credentials');
  const { t: commonText } = useTranslation('common');
  const [key, setKey] = useState(emptyKey);
  const [message, setMessage] = useState<string | null>(null);
  const [saving, setSaving] = useState(false);
  const defaultName = suggestedName || t('errors.importedKeyName');

  const chooseFile = async () => {
    setMessage(null);
    try {
      const { pickers, files } = platform();
      const picked = await pickPrivateKey(pickers, files);
      if (picked)
        setKey((now) => ({ ...now, privateKey: picked.text, name: now.name.trim() || picked.name }));
    } catch (error) {
      setMessage(translateError(error));
    }
  };

  const save = async () => {
    setSaving(true);
    setMessage(null);
    try {
      const name = key.name.trim() || defaultName;
      onSaved(await saveCredential({ ...key, name, username: '', authType: 'privateKey' }));
      setKey(emptyKey);
      onClose();
    } catch (error) {
      setMessage(translateError(error));
    } finally {
      setSaving(false);
    }
  };

  return (
    <AppSheet
      visible={visible}
      accessibilityLabel={t('form.importPrivateKey')}
      dismissible={!saving}
      keyboardAware
      onClose={onClose}
    >
      <NavigationBar
        variant="sheet"
        title={t('form.importPrivateKey')}
        backDisabled={saving}
        onBack={onClose}
        action={
          <NavigationAction
            label={commonText('actions.save')}
            loading={saving}
            disabled={!key.privateKey.trim()}
            onPress={save}
          />
        }
      />
      <AppSheetScrollView className={styles.content}>
        <FormMessage message={message} />
        <TextArea
          className={styles.key}
          aria-label={t('types.privateKey')}
          placeholder={t('form.privateKeyPlaceholder')}
          autoCapitalize="none"
          value={key.privateKey}
          onChange={(event) => setKey({ ...key, privateKey: event.target.value })}
        />
        <Button variant="secondary" icon={FileKey} label={t('actions.chooseFile')} onClick={chooseFile} />
        <GroupedSection>
          <InlineField
            label={t('fields.passphrase')}
            secureTextEntry
            value={key.passphrase}
            onChangeText={(passphrase) => setKey({ ...key, passphrase })}
            hint={t('form.passphrasePlaceholder')}
            autoCapitalize="none"
            autoCorrect="off"
          />
          <SettingsRowDivider long />
          <InlineField
            label={t('fields.name')}
            value={key.name}
            onChangeText={(name) => setKey({ ...key, name })}
            placeholder={defaultName}
          />
        </GroupedSection>
      </AppSheetScrollView>
    </AppSheet>
  );
}
