import { Cloud, CloudCog, Database, FolderOpen, GitBranch, HardDrive, KeyRound, Server } from 'lucide-react';
import { useState } from 'react';
import type { CloudSyncProviderId } from '#contract/ssh/sync-config.ts';
import { isOfficialAccountAvailable } from '#core/account/account-settings.ts';
import type { Icon } from '#ui/controls/icon.ts';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { HostFormPickerOptionRow } from '#ui/form/host-form-picker-option-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { PickerSheet } from '#ui/library/picker-sheet.tsx';
import { FieldGroup } from './field-group.tsx';

interface ProviderFieldProps {
  value: CloudSyncProviderId;
  onChange: (provider: CloudSyncProviderId) => void;
}

/** Where the library is kept in step. */
export function ProviderField({ value, onChange }: ProviderFieldProps) {
  const { t } = useTranslation('sync');
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <SelectionFieldRow
        label={t('settings.provider')}
        value={t(`providers.${value}`)}
        onPress={() => setIsOpen(true)}
      />
      <PickerSheet
        visible={isOpen}
        title={t('settings.provider')}
        search={null}
        onClose={() => setIsOpen(false)}
      >
        <FieldGroup>
          {offeredProviders().map((provider) => (
            <HostFormPickerOptionRow
              key={provider}
              icon={icons[provider]}
              label={t(`providers.${provider}`)}
              detail={t(
                provider === 'icloud' ? 'settings.iosOnly' : `settings.providerDescriptions.${provider}`,
              )}
              selected={provider === value}
              disabled={provider === 'icloud'}
              onPress={() => {
                onChange(provider);
                setIsOpen(false);
              }}
            />
          ))}
        </FieldGroup>
      </PickerSheet>
    </>
  );
}

/** What a new configuration begins with. */
export const firstProvider = (): CloudSyncProviderId =>
  isOfficialAccountAvailable() ? 'official' : 'webdav';

/** In the order in which they are offered. */
const icons: Record<CloudSyncProviderId, Icon> = {
  official: Cloud,
  github: GitBranch,
  git: GitBranch,
  webdav: HardDrive,
  s3: Database,
  icloud: CloudCog,
  local_folder: FolderOpen,
  ftp: Server,
  sftp: KeyRound,
};

function offeredProviders(): CloudSyncProviderId[] {
  const all = Object.keys(icons) as CloudSyncProviderId[];
  const first = firstProvider();
  return [first, ...all.filter((each) => each !== first && each !== 'official')];
}
