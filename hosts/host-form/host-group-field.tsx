/*
 * Shows the group of a host as a path and opens a picker to change it. The groups and the chosen
 * id come from the parent; only whether the picker is open is kept here.
 */
import { useState } from 'react';
import { flattenHostGroupsToArray, type HostGroup } from '#core/hosts/host-group-tree.ts';
import { HostGroupPickerSheet } from '#hosts/groups/host-group-picker-sheet.tsx';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';

interface HostGroupFieldProps {
  groups: readonly HostGroup[];
  /** Empty: in no group. */
  groupId: string;
  onChange: (groupId: string) => void;
}

export function HostGroupField({ groups, groupId, onChange }: HostGroupFieldProps) {
  const { t } = useTranslation('hosts');
  const [isChoosing, setIsChoosing] = useState(false);
  // Undefined when no group has the id. The row then shows the text for an unnamed group, as it
  // does for an empty path, so a host whose group is not in the list does not look ungrouped.
  const path = flattenHostGroupsToArray(groups).find(({ group }) => group.id === groupId)?.path;
  return (
    <>
      <SelectionFieldRow
        label={t('form.group')}
        value={groupId ? path || t('form.unnamedGroup') : t('form.ungrouped')}
        onPress={() => setIsChoosing(true)}
      />
      <HostGroupPickerSheet
        visible={isChoosing}
        title={t('form.picker.group')}
        rootLabel={t('form.ungrouped')}
        groups={groups}
        selectedGroupId={groupId}
        canCreate
        onSelect={(id) => {
          onChange(id);
          setIsChoosing(false);
        }}
        onClose={() => setIsChoosing(false)}
      />
    </>
  );
}
