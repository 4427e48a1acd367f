import type { AssetSource } from '#hosts/host-list/asset-source.ts';
import { AssetSourceSwitcher } from '#hosts/host-list/asset-source-switcher.tsx';
import { HostPickerList } from '#hosts/host-picker/host-picker-list.tsx';
import { FormSheet } from '#ui/controls/form-sheet.tsx';
import { useFreshState } from '#ui/controls/use-fresh-state.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import type { ChosenHost, RuleHosts } from './use-rule-hosts.ts';

interface RuleHostPickerProps {
  visible: boolean;
  hosts: RuleHosts;
  /** Where it opens. */
  firstSource: AssetSource;
  hostId: string;
  onSelect: (chosen: ChosenHost) => void;
  onClose: () => void;
}

export function RuleHostPicker({
  visible,
  hosts: { local, bastion },
  firstSource,
  hostId,
  onSelect,
  onClose,
}: RuleHostPickerProps) {
  const { t } = useTranslation('tools');
  const { t: hostText } = useTranslation('hosts');
  const [source, setSource] = useFreshState(visible, firstSource);
  const [query, setQuery] = useFreshState(visible, '');
  const isRemote = source === 'zorvane' && bastion !== null;
  return (
    <FormSheet
      visible={visible}
      title={t('portForwarding.selectHost')}
      headerCenter={
        bastion && <AssetSourceSwitcher source={source} remoteLabel={bastion.label} onSelect={setSource} />
      }
      showSaveAction={false}
      scrollable={false}
      onClose={onClose}
    >
      <HostPickerList
        targets={isRemote ? bastion.assets : local}
        selectedKeys={new Set([hostId])}
        query={query}
        onQueryChange={setQuery}
        scope={`port-forwarding:${source}`}
        autoFocus
        loading={isRemote && bastion.isLoading}
        ungroupedTitle={t('portForwarding.ungrouped')}
        groupSectionTitle={t('portForwarding.groups')}
        searchPlaceholder={t(`portForwarding.${isRemote ? 'searchRemoteHosts' : 'searchHosts'}`)}
        loadingLabel={t('portForwarding.loadingHosts')}
        emptyTitle={
          isRemote && bastion.error
            ? hostText('empty.remoteErrorTitle')
            : t(`portForwarding.${isRemote ? 'noMatchingRemoteHosts' : 'noMatchingHosts'}`)
        }
        emptyDescription={
          isRemote
            ? (bastion.error ?? t('portForwarding.noMatchingRemoteHostsDescription'))
            : t('portForwarding.noMatchingHostsDescription')
        }
        onSignIn={isRemote ? bastion.signIn : null}
        accessibilityLabel={({ label: name }) => t('portForwarding.selectHostNamed', { name })}
        onToggle={({ key, label, connectionLabel, detail }) =>
          onSelect({
            hostId: key,
            assetName: isRemote ? label : '',
            assetDescription: isRemote ? (connectionLabel ?? detail) : '',
          })
        }
      />
    </FormSheet>
  );
}
