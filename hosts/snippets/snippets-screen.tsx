/*
 * Shows the stored snippets by group, narrowed by the search text, and lets them be edited, moved
 * or deleted. Snippets and groups are loaded as one, and the sections are worked out from them on
 * each render. Moving takes two steps: a row notes its snippet and opens the one picker that the
 * screen shares among its rows, and the choice made there is then stored.
 */
import { Braces, FolderPlus, Folders, Plus, SquareTerminal } from 'lucide-react';
import { useState } from 'react';
import { i18n } from '#core/localization/i18n.ts';
import { listSnippetGroups } from '#core/snippets/snippet-group-store.host.ts';
import type { Snippet } from '#core/snippets/snippet-records.ts';
import { deleteSnippet, listSnippets, moveSnippetToGroup } from '#core/snippets/snippet-store.host.ts';
import { askToDelete } from '#ui/alerts/ask-to-delete.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { NativeActionMenu } from '#ui/controls/native-action-menu.tsx';
import { SwipeableRow } from '#ui/controls/swipeable-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { LibraryContent } from '#ui/library/library-content.tsx';
import { LibraryPage } from '#ui/library/library-page.tsx';
import { LibraryRow } from '#ui/library/library-row.tsx';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { SectionList } from '#ui/section-list/section-list.tsx';
import { shownCommand } from './shown-command.ts';
import { SnippetGroupPickerSheet } from './snippet-group-picker-sheet.tsx';
import { snippetSections } from './snippet-sections.ts';

/**
 * Both lists must be there before anything is drawn: with the snippets alone, each would seem to
 * belong to a group that is gone, and would stand among the ungrouped.
 */
const listSnippetsAndGroups = async () => {
  const [snippets, groups] = await Promise.all([listSnippets(), listSnippetGroups()]);
  return { snippets, groups };
};

/** Commands that are kept to be used again. */
export function SnippetsScreen() {
  const { t } = useTranslation('snippets');
  const { t: commonText } = useTranslation('common');
  const library = useLibraryData(listSnippetsAndGroups);
  const [query, setQuery] = useState('');
  // The snippet to move and the group it was shown in. It isn't cleared when the picker closes, so
  // the selection doesn't jump while the sheet goes away; whether the sheet is open is told by
  // isChoosing.
  const [moving, setMoving] = useState<{ snippet: Snippet; groupId: string } | null>(null);
  const [isChoosing, setIsChoosing] = useState(false);
  return (
    <LibraryPage
      title={t('title')}
      action={<SnippetAddMenu />}
      search={{ text: query, placeholder: t('searchPlaceholder'), onChange: setQuery }}
    >
      <LibraryContent
        library={library}
        loadingLabel={commonText('loading')}
        failureTitle={commonText('states.failed')}
      >
        {({ snippets, groups }) => {
          // Searching works on what is loaded, so typing doesn't read the store again. Group names
          // are searched as well: a text found in a group's name keeps all of its snippets.
          const sections = snippetSections(snippets, groups, query, t('groups.ungrouped'));
          if (sections.length > 0) {
            return (
              <SectionList sections={sections} keyOf={({ id }) => id}>
                {(snippet) => (
                  <SnippetRow
                    snippet={snippet}
                    onMove={() => {
                      // Takes the group from the section and not from the snippet, whose groupId
                      // may name a deleted group. Such a snippet stands in the section with id '',
                      // so the picker marks it as ungrouped. The search by identity works because
                      // the sections hold the very objects that were loaded.
                      const group = sections.find(({ items }) => items.includes(snippet));
                      setMoving({ snippet, groupId: group?.id ?? '' });
                      setIsChoosing(true);
                    }}
                  />
                )}
              </SectionList>
            );
          }
          // No sections can mean that nothing matched or that nothing is stored yet. The offer to
          // add a first snippet belongs to the second case.
          return query ? (
            <EmptyState title={t('empty.searchTitle')} description={t('empty.searchDescription')} />
          ) : (
            <EmptyState
              title={t('empty.firstTitle')}
              description={t('empty.firstDescription')}
              actionLabel={t('actions.add')}
              onAction={() => navigation.push('/snippet-form')}
            />
          );
        }}
      </LibraryContent>
      <SnippetGroupPickerSheet
        visible={isChoosing}
        groups={library.data?.groups ?? []}
        selectedGroupId={moving?.groupId ?? ''}
        onSelect={(groupId) => {
          setIsChoosing(false);
          // Choosing the group that the snippet is already shown in closes the sheet and writes
          // nothing: from 'g1' to 'g1' there is no call, from 'g1' to '' it becomes ungrouped.
          if (moving && groupId !== moving.groupId) void move(moving.snippet, groupId);
        }}
        onClose={() => setIsChoosing(false)}
      />
    </LibraryPage>
  );
}

/**
 * The path is both the target and the id of the menu action, so no two entries may share one.
 * Thanks to as const, paths and titles keep their literal types, which lets navigation and
 * translation check them.
 */
const waysToAdd = [
  { path: '/snippet-form', title: 'actions.add', icon: SquareTerminal },
  { path: '/snippet-group-form', title: 'groupManagement.actions.add', icon: FolderPlus },
  { path: '/snippet-groups', title: 'groupManagement.actions.manage', icon: Folders },
] as const;

function SnippetAddMenu() {
  const { t } = useTranslation('snippets');
  return (
    <NativeActionMenu
      actions={waysToAdd.map(({ path, title, icon }) => ({
        id: path,
        title: t(title),
        icon,
        onPress: () => navigation.push(path),
      }))}
    >
      <IconButton icon={Plus} appearance="plain" accessibilityLabel={t('actions.addMenu')} />
    </NativeActionMenu>
  );
}

/**
 * Swiping offers to move or delete, a press opens the form. Moving is left to the screen, which
 * owns the picker; deleting needs nothing from it and is called directly.
 */
function SnippetRow({ snippet, onMove }: { snippet: Snippet; onMove: () => void }) {
  const { t } = useTranslation('snippets');
  const { t: commonText } = useTranslation('common');
  const { id, name, content } = snippet;
  return (
    <SwipeableRow
      actions={[
        {
          label: commonText('actions.move'),
          accessibilityLabel: t('actions.move', { name }),
          tone: 'neutral',
          onPress: onMove,
        },
        {
          label: commonText('actions.delete'),
          accessibilityLabel: t('actions.delete', { name }),
          tone: 'danger',
          onPress: () => confirmDeletion(snippet),
        },
      ]}
    >
      <LibraryRow
        icon={Braces}
        tone="violet"
        title={name}
        detail={shownCommand(content)}
        isCode
        showChevron
        accessibilityLabel={t('actions.edit', { name })}
        onPress={() => navigation.push('/snippet-form', { snippetId: id })}
      />
    </SwipeableRow>
  );
}

/**
 * Not a hook's place, so the texts come from i18n with their namespace. The name is for the
 * question; the store gets the id.
 */
const confirmDeletion = ({ id, name }: Snippet) =>
  askToDelete({
    title: i18n.t('snippets:confirmations.deleteTitle'),
    message: i18n.t('snippets:confirmations.deleteDescription', { name }),
    record: { kind: 'other', id },
    failureTitle: i18n.t('common:states.failed'),
    run: () => deleteSnippet(id),
  });

/**
 * Reports its own failure, because the caller doesn't wait for the promise: an error from the
 * store that left this function would go unhandled.
 */
async function move({ id }: Snippet, groupId: string): Promise<void> {
  try {
    await moveSnippetToGroup(id, groupId);
  } catch (error) {
    await showOperationError(i18n.t('snippets:groupManagement.operationFailed'), error);
  }
}
