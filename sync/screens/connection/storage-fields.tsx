import {
  defaultRemoteSyncDirectory,
  defaultS3Directory,
  defaultWebDAVDirectory,
} from '#core/cloud-sync/sync-places.ts';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { SettingsToggleRow } from '#ui/controls/settings-toggle-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { DirectoryField } from './directory-field.tsx';
import { type DraftProps, settingsOf } from './draft.ts';
import { PortField } from './port-field.tsx';
import { SecretField } from './secret-field.tsx';

export function WebDAVFields(props: DraftProps) {
  const { t } = useTranslation('sync');
  const { settings, change } = settingsOf(props, 'webdav');
  return (
    <>
      <InlineField
        label={t('settings.fields.webdavUrl')}
        required
        inputMode="url"
        placeholder="https://dav.example.com"
        value={settings.url}
        onChangeText={(url) => change({ url })}
      />
      <InlineField
        label={t('settings.fields.username')}
        placeholder={t('settings.fields.webdavUsername')}
        value={settings.username}
        onChangeText={(username) => change({ username })}
      />
      <SecretField
        label={t('settings.fields.password')}
        placeholder={t('settings.fields.appPassword')}
        value={settings.password}
        onChangeText={(password) => change({ password })}
      />
      <DirectoryField
        placeholder={defaultWebDAVDirectory}
        value={settings.dir}
        onChange={(dir) => change({ dir })}
      />
    </>
  );
}

export function S3Fields(props: DraftProps) {
  const { t } = useTranslation('sync');
  const { settings, change } = settingsOf(props, 's3');
  return (
    <>
      <InlineField
        label={t('settings.fields.endpoint')}
        inputMode="url"
        placeholder={t('settings.fields.s3EndpointPlaceholder')}
        value={settings.endpoint}
        onChangeText={(endpoint) => change({ endpoint })}
      />
      <InlineField
        label={t('settings.fields.region')}
        placeholder="us-east-1"
        value={settings.region}
        onChangeText={(region) => change({ region })}
      />
      <InlineField
        label={t('settings.fields.bucket')}
        required
        placeholder="my-velmora-sync"
        value={settings.bucket}
        onChangeText={(bucket) => change({ bucket })}
      />
      <InlineField
        label={t('settings.fields.objectPrefix')}
        hint={t('settings.fields.objectPrefixHint')}
        placeholder={defaultS3Directory}
        value={settings.dir}
        onChangeText={(dir) => change({ dir })}
      />
      <InlineField
        label={t('settings.fields.accessKeyId')}
        required
        value={settings.accessKeyId}
        onChangeText={(accessKeyId) => change({ accessKeyId })}
      />
      <SecretField
        label={t('settings.fields.secretAccessKey')}
        required
        value={settings.secretAccessKey}
        onChangeText={(secretAccessKey) => change({ secretAccessKey })}
      />
      <SettingsToggleRow
        title={t('settings.fields.pathStyle')}
        value={settings.usePathStyle}
        onValueChange={(usePathStyle) => change({ usePathStyle })}
      />
    </>
  );
}

export function FTPFields(props: DraftProps) {
  const { t } = useTranslation('sync');
  const { settings, change } = settingsOf(props, 'ftp');
  return (
    <>
      <InlineField
        label={t('settings.fields.ftpHost')}
        required
        placeholder="ftp.example.com"
        value={settings.host}
        onChangeText={(host) => change({ host })}
      />
      <PortField value={settings.port} onChange={(port) => change({ port })} />
      <InlineField
        label={t('settings.fields.username')}
        required
        placeholder={t('settings.fields.ftpUsername')}
        value={settings.username}
        onChangeText={(username) => change({ username })}
      />
      <SecretField
        label={t('settings.fields.password')}
        placeholder={t('settings.fields.ftpPassword')}
        value={settings.password}
        onChangeText={(password) => change({ password })}
      />
      <DirectoryField
        placeholder={defaultRemoteSyncDirectory}
        value={settings.dir}
        onChange={(dir) => change({ dir })}
      />
    </>
  );
}
