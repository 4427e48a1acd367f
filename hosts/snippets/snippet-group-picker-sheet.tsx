import { useMemo } from 'react';
import { createSnippetGroup } from '#core/snippets/snippet-group-store.host.ts';
import type { SnippetGroup } from '#core/snippets/snippet-records.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { GroupPickerSheet } from '#ui/library/group-picker-sheet.tsx';

interface SnippetGroupPickerSheetProps {
  visible: boolean;
  groups: readonly SnippetGroup[];
  /** Empty: no group. */
  selectedGroupId: string;
  /** The owner closes the sheet. */
  onSelect: (groupId: string) => void;
  onClose: () => void;
}

export function SnippetGroupPickerSheet({ groups, ...sheet }: SnippetGroupPickerSheetProps) {
  const { t } = useTranslation('snippets');
  const options = useMemo(() => groups.map(({ id, name }) => ({ id, name, path: name, depth: 0 })), [groups]);
  return (
    <GroupPickerSheet
      {...sheet}
      title={t('form.selectGroup')}
      rootLabel={t('groups.ungrouped')}
      options={options}
      onCreate={async (name) => (await createSnippetGroup(name)).id}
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
