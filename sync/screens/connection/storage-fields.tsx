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
  const { field } = settingsOf(props, 'webdav');
  return (
    <>
      <InlineField
        label={t('settings.fields.webdavUrl')}
        required
        inputMode="url"
        placeholder="https://dav.example.com"
        {...field('url')}
      />
      <InlineField
        label={t('settings.fields.username')}
        placeholder={t('settings.fields.webdavUsername')}
        {...field('username')}
      />
      <SecretField
        label={t('settings.fields.password')}
        placeholder={t('settings.fields.appPassword')}
        {...field('password')}
      />
      <DirectoryField placeholder={defaultWebDAVDirectory} {...field('dir')} />
    </>
  );
}

export function S3Fields(props: DraftProps) {
  const { t } = useTranslation('sync');
  const { settings, change, field } = settingsOf(props, 's3');
  return (
    <>
      <InlineField
        label={t('settings.fields.endpoint')}
        inputMode="url"
        placeholder={t('settings.fields.s3EndpointPlaceholder')}
        {...field('endpoint')}
      />
      <InlineField label={t('settings.fields.region')} placeholder="us-east-1" {...field('region')} />
      <InlineField
        label={t('settings.fields.bucket')}
        required
        placeholder="my-velmora-sync"
        {...field('bucket')}
      />
      <InlineField
        label={t('settings.fields.objectPrefix')}
        hint={t('settings.fields.objectPrefixHint')}
        placeholder={defaultS3Directory}
        {...field('dir')}
      />
      <InlineField label={t('settings.fields.accessKeyId')} required {...field('accessKeyId')} />
      <SecretField label={t('settings.fields.secretAccessKey')} required {...field('secretAccessKey')} />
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
  const { settings, change, field } = settingsOf(props, 'ftp');
  return (
    <>
      <InlineField
        label={t('settings.fields.ftpHost')}
        required
        placeholder="ftp.example.com"
        {...field('host')}
      />
      <PortField value={settings.port} onChange={(port) => change({ port })} />
      <InlineField
        label={t('settings.fields.username')}
        required
        placeholder={t('settings.fields.ftpUsername')}
        {...field('username')}
      />
      <SecretField
        label={t('settings.fields.password')}
        placeholder={t('settings.fields.ftpPassword')}
        {...field('password')}
      />
      <DirectoryField placeholder={defaultRemoteSyncDirectory} {...field('dir')} />
    </>
  );
}
