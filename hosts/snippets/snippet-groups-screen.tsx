/*
 * Lists the snippet groups with the number of snippets in each, and leads to the form that adds or
 * renames one. Deleting asks first, with a text that depends on the count, and marks the rows as
 * busy while the store works. Groups and counts are loaded together, so a row doesn't appear
 * before its number is known.
 */
import { Pencil, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { deleteSnippetGroup, listSnippetGroups } from '#core/snippets/snippet-group-store.host.ts';
import type { SnippetGroup } from '#core/snippets/snippet-records.ts';
import { listSnippets } from '#core/snippets/snippet-store.host.ts';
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

/**
 * Stands outside the component, so that useLibraryData gets the same function on every render.
 */
const listGroupsWithCounts = async () => {
  const [groups, snippets] = await Promise.all([listSnippetGroups(), listSnippets()]);
  // Counts by id: with groups a and b, and snippets in a, a and '', a gets 2 and b gets 0. The
  // ungrouped snippet is counted nowhere, and a group without snippets stays in the list.
  return groups.map((group) => ({
    group,
    count: snippets.filter(({ groupId }) => groupId === group.id).length,
  }));
};

export function SnippetGroupsScreen() {
  const { t } = useTranslation('snippets');
  const { t: commonText } = useTranslation('common');
  const library = useLibraryData(listGroupsWithCounts);
  // One flag for the whole list: while a group is being deleted, the other rows are busy too.
  const [busy, setBusy] = useState(false);
  const addGroup = () => navigation.push('/snippet-group-form');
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
        {(groups) =>
          groups.length > 0 ? (
            <SectionList sections={[{ id: 'groups', items: groups }]} keyOf={({ group }) => group.id}>
              {({ group, count }) => row(group, count)}
            </SectionList>
          ) : (
            <EmptyState
              title={t('groupManagement.emptyTitle')}
              description={t('groupManagement.emptyDescription')}
              actionLabel={t('groupManagement.actions.add')}
              onAction={addGroup}
            />
          )
        }
      </LibraryContent>
    </LibraryPage>
  );

  // A press on the row and the rename action do the same: both open the form with the group's id.
  function row(group: SnippetGroup, count: number) {
    const { id, name } = group;
    const edit = () => navigation.push('/snippet-group-form', { groupId: id });
    return (
      <GroupRow
        name={name}
        count={commonText('counts.snippet', { count })}
        accessibilityLabel={t('groupManagement.manageAccessibility', { name })}
        busy={busy}
        onPress={edit}
        actions={[
          { id: 'rename', title: t('groupManagement.actions.rename'), icon: Pencil, onPress: edit },
          {
            id: 'delete',
            title: t('groupManagement.actions.delete'),
            icon: Trash2,
            destructive: true,
            onPress: () => confirmDeletion(group, count),
          },
        ]}
      />
    );
  }

  // The count is the one from the last load and serves the wording alone; what is deleted goes by
  // the id. With 3, the question mentions the three snippets; with 0, it says that the group is
  // empty.
  async function confirmDeletion({ id, name }: SnippetGroup, count: number) {
    const detail = count ? t('confirmations.groupHasSnippets', { count }) : t('confirmations.groupEmpty');
    await askToDelete({
      title: t('confirmations.deleteGroupTitle'),
      message: t('confirmations.deleteGroupDescription', { name, detail }),
      failureTitle: t('groupManagement.operationFailed'),
      // Busy begins here and not when the question is put, so rows aren't blocked by a question
      // that is still open.
      async run() {
        setBusy(true);
        try {
          await deleteSnippetGroup(id);
        } finally {
          // In finally, since a failed deletion must free the rows as well. The error isn't caught
          // here and goes on to askToDelete, which has the title for it.
          setBusy(false);
        }
      },
    });
  }
}
