/*
 * Turns the tree of host groups into the flat options of the shared picker sheet, leaves out the
 * excluded ones, and passes all other props through unchanged. Creating a group from the sheet is
 * offered only on request, and the new group's id is handed back so that it can be chosen.
 */
import { useMemo } from 'react';
import { createHostGroup } from '#core/hosts/host-group-store.host.ts';
import { flattenHostGroupsToArray, type HostGroup } from '#core/hosts/host-group-tree.ts';
import { GroupPickerSheet, type GroupPickerSheetProps } from '#ui/library/group-picker-sheet.tsx';

interface HostGroupPickerSheetProps extends Omit<GroupPickerSheetProps, 'of' | 'options' | 'onCreate'> {
  groups: readonly HostGroup[];
  /**
   * Exclusion goes by single id: leaving out a parent does not leave out its children, so callers
   * have to list the whole branch.
   */
  excludedGroupIds?: ReadonlySet<string>;
  /** Offers to make a group, which is then chosen. */
  canCreate?: boolean;
}

export function HostGroupPickerSheet({
  groups,
  excludedGroupIds,
  canCreate = false,
  ...sheet
}: HostGroupPickerSheetProps) {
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
      of="hosts"
      options={options}
      onCreate={canCreate ? async (name) => (await createHostGroup(name)).id : undefined}
    />
  );
}
