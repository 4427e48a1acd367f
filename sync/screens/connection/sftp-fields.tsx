import { useState } from 'react';
import { defaultRemoteSyncDirectory } from '#core/cloud-sync/sync-places.ts';
import { DoneSheet } from '#ui/controls/form-sheet.tsx';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { SegmentedSettingRow } from '#ui/controls/segmented-setting-row.tsx';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { CodeArea } from '#ui/library/code-area.tsx';
import { DirectoryField } from './directory-field.tsx';
import { type DraftProps, settingsOf } from './draft.ts';
import { PortField } from './port-field.tsx';
import { SecretField } from './secret-field.tsx';

export function SFTPFields(props: DraftProps) {
  const { t } = useTranslation('sync');
  const { settings, change, field } = settingsOf(props, 'sftp');
  const usesPassword = settings.authType === 'password';
  return (
    <>
      <SegmentedSettingRow
        label={t('settings.fields.authMethod')}
        value={settings.authType}
        options={[
          { value: 'password', label: t('settings.auth.password') },
          { value: 'privateKey', label: t('settings.auth.privateKey') },
        ]}
        onChange={(authType) => change({ authType })}
      />
      <InlineField
        label={t('settings.fields.sftpHost')}
        required
        placeholder="nas.example.com"
        {...field('host')}
      />
      <PortField value={settings.port} onChange={(port) => change({ port })} />
      <InlineField label={t('settings.fields.username')} required placeholder="root" {...field('username')} />
      {usesPassword ? (
        <SecretField
          label={t('settings.fields.password')}
          required
          placeholder={t('settings.fields.sshPassword')}
          {...field('password')}
        />
      ) : (
        <>
          <PrivateKeyField value={settings.privateKey} onChange={(privateKey) => change({ privateKey })} />
          <SecretField
            label={t('settings.fields.privateKeyPassphrase')}
            placeholder={t('settings.fields.optional')}
            {...field('passphrase')}
          />
        </>
      )}
      <DirectoryField placeholder={defaultRemoteSyncDirectory} {...field('dir')} />
    </>
  );
}

/** The key itself shows only in its sheet. */
function PrivateKeyField({ value, onChange }: { value: string; onChange: (key: string) => void }) {
  const { t } = useTranslation('sync');
  /** Null while the sheet is closed. */
  const [text, setText] = useState<string | null>(null);
  const close = () => setText(null);
  return (
    <>
      <SelectionFieldRow
        label={t('settings.auth.privateKey')}
        required
        value={t(value.trim() ? 'settings.fields.configured' : 'settings.fields.notConfigured')}
        onPress={() => setText(value)}
      />
      <DoneSheet
        visible={text !== null}
        title={t('settings.fields.privateKey')}
        onSave={() => {
          onChange(text ?? '');
          close();
        }}
        onClose={close}
      >
        <CodeArea
          aria-label={t('settings.fields.privateKey')}
          placeholder="-----BEGIN OPENSSH PRIVATE KEY-----"
          style={{ minHeight: 320 }}
          value={text ?? ''}
          onChange={(event) => setText(event.target.value)}
        />
      </DoneSheet>
    </>
  );
}
