/*
 * Edits a stored snippet or adds a new one. With an id in the parameters, the snippet is read
 * first and the form is drawn from the result; without one, the form starts empty. The draft takes
 * every change, including the group chosen in the picker sheet, and reaches the store on saving,
 * after which the screen goes back.
 */
import { useState } from 'react';
import { listSnippetGroups } from '#core/snippets/snippet-group-store.host.ts';
import type { Snippet } from '#core/snippets/snippet-records.ts';
import { getSnippet, saveSnippet } from '#core/snippets/snippet-store.host.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import { FormPage } from '#ui/controls/form-page.tsx';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { useForm } from '#ui/form/use-form.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { CodeArea } from '#ui/library/code-area.tsx';
import { RowGroup } from '#ui/library/row-group.tsx';
import { StoredRecordPage } from '#ui/library/stored-record-page.tsx';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { useParameters } from '#ui/navigation/screen.tsx';
import { SnippetGroupPickerSheet } from './snippet-group-picker-sheet.tsx';

/** Edits the snippet that the parameters name, or adds one. */
export function SnippetFormScreen() {
  const { t } = useTranslation('snippets');
  const { t: commonText } = useTranslation('common');
  const { snippetId } = useParameters<'/snippet-form'>();
  // Nothing to read for a new snippet, so the page with its loading and missing states is passed
  // over.
  if (!snippetId) return <SnippetForm />;
  // The key makes React build the page anew for another snippetId, so neither the record read
  // before nor a draft begun from it is carried over.
  return (
    <StoredRecordPage
      key={snippetId}
      title={t('form.editTitle')}
      loadingLabel={t('loading')}
      failureTitle={commonText('states.failed')}
      missing={{
        title: t('missing.title'),
        description: t('missing.description'),
        actionLabel: t('missing.action'),
      }}
      read={() => getSnippet(snippetId)}
    >
      {(snippet) => <SnippetForm snippet={snippet} />}
    </StoredRecordPage>
  );
}

/**
 * Without a snippet this adds one; that also decides the title and whether saving hands over an
 * opened state to compare with.
 */
function SnippetForm({ snippet }: { snippet?: Snippet }) {
  const { t } = useTranslation('snippets');
  // The groups load apart from the snippet. If that fails, the error stands as the form's message,
  // while name and command can still be edited and saved.
  const { data: groups, error } = useLibraryData(listSnippetGroups);
  const form = useForm(() => ({
    // Known before the first save, so that a second try never makes a second snippet.
    id: snippet?.id ?? createVelmoraId(),
    name: snippet?.name ?? '',
    content: snippet?.content ?? '',
    groupId: snippet?.groupId ?? '',
  }));
  const { draft, opened, change } = form;
  const { name, content, groupId } = draft;
  const [isChoosing, setIsChoosing] = useState(false);
  // Its group may have been deleted on another device.
  const group = groups?.find(({ id }) => id === groupId);
  // For the picker alone; the draft keeps its id. A snippet opened with group 'g1' that the loaded
  // groups lack is shown as ungrouped: ''. If 'g2' was just chosen and isn't in the list yet, it
  // differs from the opened id and stays selected. While the groups load, the id is passed on as
  // it is.
  const shownGroupId = groups && !group && groupId === opened.groupId ? '' : groupId;

  return (
    <>
      <FormPage
        title={t(snippet ? 'form.editTitle' : 'form.addTitle')}
        form={form}
        message={error}
        canSave={name.trim() !== '' && content.trim() !== ''}
        onSave={() =>
          form.save((asOpened) => saveSnippet(draft, asOpened(snippet && opened)), navigation.back)
        }
        onBack={navigation.back}
      >
        <RowGroup longLines>
          <InlineField
            label={t('form.name')}
            required
            value={name}
            onChangeText={(text) => change({ name: text })}
            placeholder={t('form.namePlaceholder')}
            autoCapitalize="sentences"
          />
          <SelectionFieldRow
            label={t('form.group')}
            value={group?.name ?? t('groups.ungrouped')}
            onPress={() => setIsChoosing(true)}
          />
        </RowGroup>
        <CodeArea
          aria-label={t('form.commandPlaceholder')}
          placeholder={t('form.commandPlaceholder')}
          value={content}
          onChange={(event) => change({ content: event.target.value })}
        />
      </FormPage>
      <SnippetGroupPickerSheet
        visible={isChoosing}
        groups={groups ?? []}
        selectedGroupId={shownGroupId}
        onSelect={(chosen) => {
          // Changes the draft and nothing else: the move to the group is stored when the form is
          // saved.
          change({ groupId: chosen });
          setIsChoosing(false);
        }}
        onClose={() => setIsChoosing(false)}
      />
    </>
  );
}
