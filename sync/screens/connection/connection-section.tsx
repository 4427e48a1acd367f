import { Zap } from 'lucide-react';
import type { SignedInAccount } from '#core/account/official-account-record.ts';
import { AppError } from '#core/errors/app-error.ts';
import { SyncSection } from '#sync/screens/sync-section.tsx';
import type { SyncAction } from '#sync/screens/use-sync-action.ts';
import { testCloudSyncConfig } from '#sync/sync-commands.host.ts';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { toast } from '#ui/controls/toast.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { OfficialAccountRow } from '#ui/more/official-account-row.tsx';
import { navigation } from '#ui/navigation/navigation.ts';
import { FieldGroup } from './field-group.tsx';
import { LocalFolderField } from './local-folder-field.tsx';
import { ProviderField } from './provider-field.tsx';
import { GitFields, GitHubFields } from './repository-fields.tsx';
import { SFTPFields } from './sftp-fields.tsx';
import { FTPFields, S3Fields, WebDAVFields } from './storage-fields.tsx';
import { SyncRegionField } from './sync-region-field.tsx';
import type { ConnectionDraft } from './use-connection-draft.ts';

interface ConnectionSectionProps {
  connection: ConnectionDraft;
  account: SignedInAccount | null;
  action: SyncAction;
}

/** The place to sync with, and how to get there. */
export function ConnectionSection({ connection, account, action }: ConnectionSectionProps) {
  const { t } = useTranslation('sync');
  const { draft, setDraft } = connection;
  const test = () => {
    const reach = async () => {
      const isOpen = draft.provider === 'official' && !connection.region.route;
      if (isOpen || connection.isNewRegion) throw new AppError('sync:region.testAfterSave');
      await testCloudSyncConfig(connection.readForTest());
    };
    return action.run('test', reach, () => {
      const provider = t(`providers.${draft.provider}`);
      toast.success(t('settings.testSuccess'), {
        description: t('settings.testSuccessDescription', { provider }),
      });
    });
  };
  return (
    <SyncSection title={t('settings.sections.connection')}>
      <FieldGroup>
        <ProviderField
          value={draft.provider}
          onChange={(provider) => {
            // What failed was the other place.
            action.clearError();
            setDraft((current) => ({ ...current, provider }));
          }}
        />
        <SyncProviderFields connection={connection} account={account} action={action} />
        <SettingsRow
          icon={Zap}
          iconColor="var(--accent-text)"
          iconBackgroundColor="var(--accent-soft)"
          title={t('settings.test')}
          subtitle={t('settings.testDescription')}
          showChevron={false}
          busy={action.busy === 'test'}
          disabled={action.busy !== null}
          onPress={() => void test()}
        />
      </FieldGroup>
    </SyncSection>
  );
}

function SyncProviderFields({ connection, account, action }: ConnectionSectionProps) {
  const { t } = useTranslation('settings');
  const { draft, setDraft } = connection;
  const props = { draft, setDraft };
  switch (draft.provider) {
    case 'official':
      return (
        <>
          <OfficialAccountRow
            account={account}
            signedOutDescription={t('account.syncDescription')}
            onPress={() => navigation.push('/account')}
          />
          <SyncRegionField
            route={connection.region.route}
            chosen={connection.chosenRegion}
            onChange={connection.chooseRegion}
          />
        </>
      );
    case 'github':
      return <GitHubFields {...props} />;
    case 'git':
      return <GitFields {...props} />;
    case 'webdav':
      return <WebDAVFields {...props} />;
    case 's3':
      return <S3Fields {...props} />;
    case 'ftp':
      return <FTPFields {...props} />;
    case 'sftp':
      return <SFTPFields {...props} />;
    case 'local_folder':
      return <LocalFolderField {...props} action={action} />;
    case 'icloud':
      return null;
  }
}
