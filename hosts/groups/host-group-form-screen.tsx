/*
 * Shows one form for both adding and editing a host group, with a name and a parent as its two
 * values. When a group id is given, the group and its parent are first read from the tree and
 * passed in as starting values; otherwise the form starts with an empty name. The parent is picked
 * in a sheet that writes into the form's draft, and saving then either updates the group against
 * the opened values or creates a new one. An empty parent id stands for the root throughout.
 */
import { useMemo, useState } from 'react';
import { createHostGroup, listHostGroups, updateHostGroup } from '#core/hosts/host-group-store.host.ts';
import {
  collectHostGroupIds,
  findHostGroup,
  findHostGroupParentId,
  flattenHostGroupsToArray,
  type HostGroup,
} from '#core/hosts/host-group-tree.ts';
import { GroupedSection } from '#ui/controls/card.tsx';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { useForm } from '#ui/form/use-form.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { GroupFormPage } from '#ui/library/group-form-page.tsx';
import { StoredRecordPage } from '#ui/library/stored-record-page.tsx';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import { useParameters } from '#ui/navigation/screen.tsx';
import { HostGroupPickerSheet } from './host-group-picker-sheet.tsx';

/** Edits the host group that the parameters name, or adds one below the given parent. */
export function HostGroupFormScreen() {
  const { t } = useTranslation('hosts');
  const { groupId, parentId = '' } = useParameters<'/host-group-form'>();
  // Without a group id nothing has to be read, so the form opens at once, below the given parent
  // or at the root when that is ''.
  if (!groupId) return <HostGroupForm parentId={parentId} />;
  return (
    <StoredRecordPage
      key={groupId}
      title={t('groupManagement.editTitle')}
      loadingLabel={t('groupManagement.loading')}
      failureTitle={t('groupManagement.loadFailed')}
      missing={{ title: t('groupManagement.errors.groupNotFound') }}
      read={async () => {
        const tree = await listHostGroups();
        // The parent is looked up in the same tree as the group, so both come from one reading.
        const group = findHostGroup(tree, groupId);
        // A group that the tree doesn't hold is returned as it was found, without a parent. A
        // group at the top has its missing parent turned into '', the value the form uses for the
        // root.
        return group && { group, parentId: findHostGroupParentId(tree, groupId) ?? '' };
      }}
    >
      {(stored) => <HostGroupForm {...stored} />}
    </StoredRecordPage>
  );
}

interface HostGroupFormProps {
  group?: HostGroup;
  parentId: string;
}

function HostGroupForm({ group, parentId: firstParentId }: HostGroupFormProps) {
  const { t } = useTranslation('hosts');
  const { data, error } = useLibraryData(listHostGroups);
  const groups = data ?? [];
  const form = useForm({ name: group?.name ?? '', parentId: firstParentId });
  const { draft, opened } = form;
  const { parentId } = draft;
  const [isChoosing, setIsChoosing] = useState(false);
  // A group can't be moved below itself or below one of its own descendants, as that would cut the
  // branch off in a loop. A new group has no descendants, so nothing is excluded.
  const excluded = useMemo(() => new Set(group ? collectHostGroupIds(group) : []), [group]);
  // Undefined at the root, while the groups load, or when the parent is not in the tree. The row
  // below tells these apart: the root label for '', an empty text while there is no data, and the
  // unnamed label once the data lacks the id.
  const parent = flattenHostGroupsToArray(groups).find((entry) => entry.group.id === parentId);

  return (
    <>
      <GroupFormPage
        of="hosts"
        isNew={!group}
        form={form}
        error={error}
        store={(asOpened) =>
          group ? updateHostGroup(group.id, draft, asOpened(opened)) : createHostGroup(draft.name, parentId)
        }
      >
        <GroupedSection>
          <SelectionFieldRow
            label={t('groupManagement.parent')}
            value={parentId ? (parent?.path ?? (data ? t('groups.unnamed') : '')) : t('groupManagement.root')}
            onPress={() => setIsChoosing(true)}
          />
        </GroupedSection>
      </GroupFormPage>
      <HostGroupPickerSheet
        visible={isChoosing}
        title={t('groupManagement.parent')}
        rootLabel={t('groupManagement.root')}
        groups={groups}
        selectedGroupId={parentId}
        excludedGroupIds={excluded}
        onSelect={(id) => {
          // Choosing only changes the draft; the group moves in the store when the form is saved.
          form.change({ parentId: id });
          setIsChoosing(false);
        }}
        onClose={() => setIsChoosing(false)}
      />
    </>
  );
}
