/*
 * Lists the host groups as an indented tree with the number of hosts in each, and starts adding,
 * editing and deleting from there. Adding and editing lead to the form screen, while deletion runs
 * here in three steps: a row's action remembers the group and opens the picker, the picked
 * destination for its hosts leads to a confirmation, and only a confirmed answer reaches the
 * store. The remembered group also decides which destinations the picker leaves out, so it has to
 * be set before a choice is made.
 */
import { FolderInput, FolderPlus, Pencil, Trash2 } from 'lucide-react';
import { useMemo, useState } from 'react';
import { deleteHostGroup, listHostGroups } from '#core/hosts/host-group-store.host.ts';
import {
  collectHostGroupIds,
  flattenHostGroupsToArray,
  type HostGroup,
  type HostGroupPathEntry,
} from '#core/hosts/host-group-tree.ts';
import { listHosts } from '#core/hosts/host-store.host.ts';
import { askToDelete } from '#ui/alerts/ask-to-delete.ts';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { AddButton } from '#ui/library/add-button.tsx';
import { GroupRow } from '#ui/library/group-row.tsx';
import { LibraryContent } from '#ui/library/library-content.tsx';
import { LibraryPage } from '#ui/library/library-page.tsx';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { SectionList } from '#ui/section-list/section-list.tsx';
import { HostGroupPickerSheet } from './host-group-picker-sheet.tsx';
import { subtreeHostCounts } from './subtree-host-counts.ts';

const listGroupsWithCounts = async () => {
  // Both lists are read side by side and returned as one result, so the counts shown belong to the
  // tree shown. If either reading fails, the whole load fails.
  const [groups, hosts] = await Promise.all([listHostGroups(), listHosts()]);
  return { groups, counts: subtreeHostCounts(groups, hosts) };
};

/** The tree of host groups. */
export function HostGroupsScreen() {
  const { t } = useTranslation('hosts');
  const { t: commonText } = useTranslation('common');
  const library = useLibraryData(listGroupsWithCounts);
  const [groupToDelete, setGroupToDelete] = useState<HostGroup | null>(null);
  // Kept apart from the group to delete, which stays set after the sheet closes: closing the
  // picker must not lose the group that the confirmation is about.
  const [isChoosing, setIsChoosing] = useState(false);
  // True only while the store deletes, and passed to every row, not just the one concerned.
  const [busy, setBusy] = useState(false);
  // The hosts can't move into the group that is going away, nor into one of its subgroups, which
  // are deleted along with it.
  const excluded = useMemo(
    () => new Set(groupToDelete ? collectHostGroupIds(groupToDelete) : []),
    [groupToDelete],
  );
  const addGroup = () => navigation.push('/host-group-form');

  return (
    <LibraryPage
      title={t('groupManagement.title')}
      action={<AddButton label={t('groupManagement.actions.add')} onPress={addGroup} />}
    >
      <LibraryContent
        library={library}
        loadingLabel={t('groupManagement.loading')}
        failureTitle={t('groupManagement.loadFailed')}
      >
        {({ groups, counts }) => {
          // Flattening puts each group in the list with its depth and path, so the nesting is
          // drawn by the row and not by nested lists.
          const entries = flattenHostGroupsToArray(groups);
          if (entries.length === 0) {
            return (
              <EmptyState
                title={t('groupManagement.emptyTitle')}
                description={t('groupManagement.emptyDescription')}
                actionLabel={t('groupManagement.actions.add')}
                onAction={addGroup}
              />
            );
          }
          return (
            <SectionList
              sections={[{ id: 'groups', caption: t('groupManagement.sections.groups'), items: entries }]}
              keyOf={({ group }) => group.id}
            >
              {(entry) => row(entry, counts.get(entry.group.id) ?? 0)}
            </SectionList>
          );
        }}
      </LibraryContent>
      <HostGroupPickerSheet
        visible={isChoosing}
        title={t('groupManagement.moveHostsTo')}
        rootLabel={t('groups.ungrouped')}
        groups={library.data?.groups ?? []}
        selectedGroupId=""
        excludedGroupIds={excluded}
        onSelect={(destinationId) => {
          // The picker closes before the confirmation is asked for, so the two don't stand open
          // together. The id is '' when the user picks the ungrouped entry.
          setIsChoosing(false);
          if (groupToDelete) void confirmDeletion(groupToDelete, destinationId);
        }}
        onClose={() => setIsChoosing(false)}
      />
    </LibraryPage>
  );

  function row({ group, path, depth }: HostGroupPathEntry, count: number) {
    // Pressing the row, renaming and changing the parent all lead here, as one form holds both the
    // name and the parent.
    const edit = () => navigation.push('/host-group-form', { groupId: group.id });
    return (
      <GroupRow
        name={group.name.trim() || t('groups.unnamed')}
        path={path}
        depth={depth}
        count={commonText('counts.host', { count })}
        accessibilityLabel={t('groupManagement.manageAccessibility', { name: path })}
        busy={busy}
        onPress={edit}
        actions={[
          {
            id: 'addChild',
            title: t('groupManagement.actions.addChild'),
            icon: FolderPlus,
            // Only a parent id is passed and no group id, which makes the form add a group instead
            // of editing this one.
            onPress: () => navigation.push('/host-group-form', { parentId: group.id }),
          },
          { id: 'rename', title: t('groupManagement.actions.rename'), icon: Pencil, onPress: edit },
          {
            id: 'changeParent',
            title: t('groupManagement.actions.changeParent'),
            icon: FolderInput,
            onPress: edit,
          },
          {
            id: 'delete',
            title: t('groupManagement.actions.delete'),
            icon: Trash2,
            destructive: true,
            onPress: () => {
              // The group is set together with opening the picker, so the first list it shows
              // already lacks this branch.
              setGroupToDelete(group);
              setIsChoosing(true);
            },
          },
        ]}
      />
    );
  }

  async function confirmDeletion(chosen: HostGroup, destinationId: string) {
    const entries = flattenHostGroupsToArray(library.data?.groups ?? []);
    // Another device may have renamed it since.
    const { group } = entries.find((entry) => entry.group.id === chosen.id) ?? { group: chosen };
    // Undefined for '' as well as for an id that is not in the tree. The message then says
    // ungrouped for the first and unnamed for the second.
    const destination = entries.find((entry) => entry.group.id === destinationId);
    const message = t('groupManagement.deleteDescription', {
      name: group.name,
      count: library.data?.counts.get(group.id) ?? 0,
      destination: destinationId ? (destination?.path ?? t('groups.unnamed')) : t('groups.ungrouped'),
    });
    // The collected ids include the group's own, which is taken off again. A group with two
    // children and one grandchild gives 4 ids, so the message mentions 3 subgroups; with 0 that
    // sentence is left out.
    const subgroups = collectHostGroupIds(group).length - 1;
    await askToDelete({
      title: t('groupManagement.deleteTitle'),
      message:
        subgroups > 0 ? `${message} ${t('groupManagement.deleteSubgroups', { count: subgroups })}` : message,
      failureTitle: t('groupManagement.operationFailed'),
      async run() {
        // Set when the deletion itself runs and not while the question is open. The reset also
        // happens after a failure, and the error still goes on to the caller, which has the
        // failure title.
        setBusy(true);
        try {
          await deleteHostGroup(group.id, destinationId);
        } finally {
          setBusy(false);
        }
      },
    });
  }
}
