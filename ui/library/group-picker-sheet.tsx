import { Folder, FolderPlus } from 'lucide-react';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { NativeTextPrompt } from '#ui/controls/native-text-prompt.tsx';
import { useFreshState } from '#ui/controls/use-fresh-state.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { SectionList } from '#ui/section-list/section-list.tsx';
import { LibraryRow } from './library-row.tsx';
import { PickerSheet } from './picker-sheet.tsx';

export interface GroupOption {
  id: string;
  name: string;
  /** The names from the top level down; found by the search. */
  path: string;
  depth: number;
}

export interface GroupPickerSheetProps {
  /** What is grouped, which is also where its texts stand. */
  of: 'hosts' | 'snippets';
  visible: boolean;
  title: string;
  /** The choice of no group. */
  rootLabel: string;
  options: readonly GroupOption[];
  /** Empty: no group. */
  selectedGroupId: string;
  /** Makes a group and resolves to its id. Left out where only existing ones can be chosen. */
  onCreate?: ((name: string) => Promise<string>) | undefined;
  /** Stays open until its owner closes it. */
  onSelect: (groupId: string) => void;
  onClose: () => void;
}

export function GroupPickerSheet({
  of,
  visible,
  title,
  rootLabel,
  options,
  selectedGroupId,
  onCreate,
  onSelect,
  onClose,
}: GroupPickerSheetProps) {
  const { t } = useTranslation(of);
  const [query, setQuery] = useFreshState(visible, '');
  const [isNaming, setIsNaming] = useFreshState(visible, false);
  const wanted = query.trim().toLocaleLowerCase();
  const noGroup: GroupOption = { id: '', name: rootLabel, path: '', depth: 0 };
  const newGroup: GroupOption = { id: 'new', name: t('groupManagement.actions.add'), path: '', depth: 0 };
  const found = options.filter(({ path }) => path.toLocaleLowerCase().includes(wanted));

  return (
    <PickerSheet
      visible={visible}
      title={title}
      search={{ text: query, placeholder: t('groupManagement.search'), onChange: setQuery }}
      onClose={onClose}
    >
      <SectionList
        sections={[{ id: 'choices', items: [noGroup, ...found, ...(onCreate ? [newGroup] : [])] }]}
        keyOf={({ id }) => id}
      >
        {(option) =>
          option === newGroup ? (
            <LibraryRow icon={FolderPlus} title={option.name} onPress={() => setIsNaming(true)} />
          ) : (
            <LibraryRow
              icon={Folder}
              title={option.name}
              detail={option.depth > 0 ? option.path : undefined}
              depth={option.depth}
              selected={option.id === selectedGroupId}
              onPress={() => onSelect(option.id)}
            />
          )
        }
      </SectionList>
      {query !== '' && found.length === 0 && (
        <EmptyState
          compact
          title={t('groupManagement.emptySearchTitle')}
          description={t('groupManagement.emptySearchDescription')}
        />
      )}
      {onCreate && (
        <NewGroupPrompt
          visible={visible && isNaming}
          of={of}
          initialName={found.length === 0 ? query.trim() : ''}
          onCreate={async (name) => onSelect(await onCreate(name))}
          onClose={() => setIsNaming(false)}
        />
      )}
    </PickerSheet>
  );
}

interface NewGroupPromptProps extends Pick<GroupPickerSheetProps, 'of'> {
  visible: boolean;
  initialName: string;
  onCreate: (name: string) => Promise<void>;
  onClose: () => void;
}

function NewGroupPrompt({ of, visible, initialName, onCreate, onClose }: NewGroupPromptProps) {
  const { t } = useTranslation(of);
  const { t: common } = useTranslation('common');
  return (
    <NativeTextPrompt
      visible={visible}
      title={t('groupManagement.actions.add')}
      placeholder={t('groupManagement.namePlaceholder')}
      initialValue={initialName}
      cancelLabel={common('actions.cancel')}
      confirmLabel={common('actions.create')}
      onSubmit={onCreate}
      onClose={onClose}
    />
  );
}
