/*
 * Fits snippet groups to the general group picker, and lets a new group be created from within it.
 * The caller keeps the visibility and the selection.
 */
import { useMemo } from 'react';
import { createSnippetGroup } from '#core/snippets/snippet-group-store.host.ts';
import type { SnippetGroup } from '#core/snippets/snippet-records.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { GroupPickerSheet, type GroupPickerSheetProps } from '#ui/library/group-picker-sheet.tsx';

interface SnippetGroupPickerSheetProps
  extends Pick<GroupPickerSheetProps, 'visible' | 'selectedGroupId' | 'onSelect' | 'onClose'> {
  groups: readonly SnippetGroup[];
}

export function SnippetGroupPickerSheet({ groups, ...sheet }: SnippetGroupPickerSheetProps) {
  const { t } = useTranslation('snippets');
  // Snippet groups don't nest, so each path is the bare name and each depth 0. The memo keeps the
  // same array as long as groups is the same.
  const options = useMemo(() => groups.map(({ id, name }) => ({ id, name, path: name, depth: 0 })), [groups]);
  return (
    <GroupPickerSheet
      {...sheet}
      of="snippets"
      title={t('form.selectGroup')}
      rootLabel={t('groups.ungrouped')}
      options={options}
      onCreate={async (name) => (await createSnippetGroup(name)).id}
    />
  );
}
