import { useState } from 'react';
import { listSnippetGroups } from '#core/snippets/snippet-group-store.host.ts';
import type { Snippet } from '#core/snippets/snippet-records.ts';
import { getSnippet, saveSnippet } from '#core/snippets/snippet-store.host.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import { GroupedSection } from '#ui/controls/card.tsx';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { FormPage } from '#ui/controls/form-page.tsx';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { SettingsRowDivider } from '#ui/controls/settings-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { CodeArea } from '#ui/library/code-area.tsx';
import { StoredRecordPage } from '#ui/library/stored-record-page.tsx';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import { useSaving } from '#ui/library/use-saving.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { useParameters } from '#ui/navigation/screen.tsx';
import { SnippetGroupPickerSheet } from './snippet-group-picker-sheet.tsx';

/** Edits the snippet that the parameters name, or adds one. */
export function SnippetFormScreen() {
  const { t } = useTranslation('snippets');
  const { t: commonText } = useTranslation('common');
  const { snippetId } = useParameters<'/snippet-form'>();
  if (!snippetId) return <SnippetForm />;
  return (
    <StoredRecordPage
      key={snippetId}
      title={t('form.editTitle')}
      loadingLabel={t('loading')}
      failureTitle={commonText('states.failed')}
      missing={
        <EmptyState
          title={t('missing.title')}
          description={t('missing.description')}
          actionLabel={t('missing.action')}
          onAction={navigation.back}
        />
      }
      read={() => getSnippet(snippetId)}
    >
      {(snippet) => <SnippetForm snippet={snippet} />}
    </StoredRecordPage>
  );
}

function SnippetForm({ snippet }: { snippet?: Snippet }) {
  const { t } = useTranslation('snippets');
  const { data: groups, error } = useLibraryData(listSnippetGroups);
  // Known before the first save, so that a second try never makes a second snippet.
  const [id] = useState(() => snippet?.id ?? createVelmoraId());
  const [name, setName] = useState(snippet?.name ?? '');
  const [content, setContent] = useState(snippet?.content ?? '');
  const [groupId, setGroupId] = useState(snippet?.groupId ?? '');
  const [isChoosing, setIsChoosing] = useState(false);
  const { saving, message, save } = useSaving();
  // Its group may have been deleted on another device.
  const group = groups?.find(({ id }) => id === groupId);
  const shownGroupId = groups && !group && groupId === snippet?.groupId ? '' : groupId;

  const store = async () => {
    await saveSnippet({ id, name, content, groupId }, snippet);
    navigation.back();
  };
  return (
    <>
      <FormPage
        title={t(snippet ? 'form.editTitle' : 'form.addTitle')}
        message={message ?? error}
        saving={saving}
        canSave={name.trim() !== '' && content.trim() !== ''}
        onSave={() => save(store)}
        onBack={navigation.back}
      >
        <GroupedSection>
          <InlineField
            label={t('form.name')}
            required
            value={name}
            onChangeText={setName}
            placeholder={t('form.namePlaceholder')}
            autoCapitalize="sentences"
          />
          <SettingsRowDivider long />
          <SelectionFieldRow
            label={t('form.group')}
            value={group?.name ?? t('groups.ungrouped')}
            onPress={() => setIsChoosing(true)}
          />
        </GroupedSection>
        <CodeArea
          aria-label={t('form.commandPlaceholder')}
          placeholder={t('form.commandPlaceholder')}
          value={content}
          onChange={(event) => setContent(event.target.value)}
        />
      </FormPage>
      <SnippetGroupPickerSheet
        visible={isChoosing}
        groups={groups ?? []}
        selectedGroupId={shownGroupId}
        onSelect={(chosen) => {
          setGroupId(chosen);
          setIsChoosing(false);
        }}
        onClose={() => setIsChoosing(false)}
      />
    </>
  );
}
