import { useState } from 'react';
import {
  createSnippetGroup,
  getSnippetGroup,
  updateSnippetGroup,
} from '#core/snippets/snippet-group-store.ts';
import type { SnippetGroup } from '#core/snippets/snippet-records.ts';
import { GroupedSection } from '#ui/controls/card.tsx';
import { FormPage } from '#ui/controls/form-page.tsx';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { toast } from '#ui/controls/toast.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { MissingGroup } from '#ui/library/missing-group.tsx';
import { StoredRecordPage } from '#ui/library/stored-record-page.tsx';
import { useSaving } from '#ui/library/use-saving.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { useParameters } from '#ui/navigation/screen.tsx';

/** Renames the snippet group that the parameters name, or adds one. */
export function SnippetGroupFormScreen() {
  const { t } = useTranslation('snippets');
  const { groupId } = useParameters<'/snippet-group-form'>();
  if (!groupId) return <SnippetGroupForm />;
  return (
    <StoredRecordPage
      key={groupId}
      title={t('groupManagement.editTitle')}
      loadingLabel={t('groupManagement.loading')}
      failureTitle={t('groupManagement.loadFailed')}
      missing={<MissingGroup message={t('groupManagement.errors.groupNotFound')} />}
      read={() => getSnippetGroup(groupId)}
    >
      {(group) => <SnippetGroupForm group={group} />}
    </StoredRecordPage>
  );
}

function SnippetGroupForm({ group }: { group?: SnippetGroup }) {
  const { t } = useTranslation('snippets');
  const { t: commonText } = useTranslation('common');
  const [name, setName] = useState(group?.name ?? '');
  const { saving, message, save } = useSaving();

  const store = async () => {
    if (group) await updateSnippetGroup(group.id, name);
    else await createSnippetGroup(name);
    toast.success(t(group ? 'groupManagement.updated' : 'groupManagement.created'));
    navigation.back();
  };
  return (
    <FormPage
      title={t(group ? 'groupManagement.editTitle' : 'groupManagement.createTitle')}
      message={message}
      saveLabel={commonText(group ? 'actions.save' : 'actions.create')}
      saving={saving}
      canSave={name.trim() !== ''}
      onSave={() => save(store)}
      onBack={navigation.back}
    >
      <GroupedSection>
        <InlineField
          label={t('groupManagement.name')}
          required
          value={name}
          onChangeText={setName}
          placeholder={t('groupManagement.namePlaceholder')}
          autoCapitalize="sentences"
          returnKeyType="done"
        />
      </GroupedSection>
    </FormPage>
  );
}
