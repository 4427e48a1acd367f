import { useMemo } from 'react';
import { createHostGroup } from '#core/hosts/host-group-store.host.ts';
import { flattenHostGroupsToArray, type HostGroup } from '#core/hosts/host-group-tree.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { GroupPickerSheet } from '#ui/library/group-picker-sheet.tsx';

interface HostGroupPickerSheetProps {
  visible: boolean;
  title: string;
  /** The choice of no group. */
  rootLabel: string;
  groups: readonly HostGroup[];
  /** Empty: no group. */
  selectedGroupId: string;
  excludedGroupIds?: ReadonlySet<string>;
  /** Offers to make a group, which is then chosen. */
  canCreate?: boolean;
  /** The owner closes the sheet. */
  onSelect: (groupId: string) => void;
  onClose: () => void;
}

export function HostGroupPickerSheet({
  groups,
  excludedGroupIds,
  canCreate = false,
  ...sheet
}: HostGroupPickerSheetProps) {
  const { t } = useTranslation('hosts');
  const options = useMemo(
    () =>
      flattenHostGroupsToArray(groups)
        .filter(({ group }) => !excludedGroupIds?.has(group.id))
        .map(({ group, path, depth }) => ({ id: group.id, name: group.name, path, depth })),
    [groups, excludedGroupIds],
  );
  return (
    <GroupPickerSheet
      {...sheet}
      options={options}
      onCreate={canCreate ? async (name) => (await createHostGroup(name)).id : undefined}
      texts={{
        search: t('groupManagement.search'),
        emptySearchTitle: t('groupManagement.emptySearchTitle'),
        emptySearchDescription: t('groupManagement.emptySearchDescription'),
        newGroup: t('groupManagement.actions.add'),
        namePlaceholder: t('groupManagement.namePlaceholder'),
      }}
    />
  );
}
