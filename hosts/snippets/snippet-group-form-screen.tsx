/*
 * Renames a snippet group or creates one, with the name as the sole field. An id in the parameters
 * has the group read before the form is drawn; without an id the form starts empty.
 */
import {
  createSnippetGroup,
  getSnippetGroup,
  updateSnippetGroup,
} from '#core/snippets/snippet-group-store.host.ts';
import type { SnippetGroup } from '#core/snippets/snippet-records.ts';
import { useForm } from '#ui/form/use-form.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { GroupFormPage } from '#ui/library/group-form-page.tsx';
import { StoredRecordPage } from '#ui/library/stored-record-page.tsx';
import { useParameters } from '#ui/navigation/screen.tsx';

/** Renames the snippet group that the parameters name, or adds one. */
export function SnippetGroupFormScreen() {
  const { t } = useTranslation('snippets');
  const { groupId } = useParameters<'/snippet-group-form'>();
  if (!groupId) return <SnippetGroupForm />;
  // Keyed by the id, so that another group gets a fresh page and form instead of the name typed
  // for the last one.
  return (
    <StoredRecordPage
      key={groupId}
      title={t('groupManagement.editTitle')}
      loadingLabel={t('groupManagement.loading')}
      failureTitle={t('groupManagement.loadFailed')}
      missing={{ title: t('groupManagement.errors.groupNotFound') }}
      read={() => getSnippetGroup(groupId)}
    >
      {(group) => <SnippetGroupForm group={group} />}
    </StoredRecordPage>
  );
}

function SnippetGroupForm({ group }: { group?: SnippetGroup }) {
  // The group decides how this is stored: with one, its id, the draft and the opened state go to
  // the update; without one, just the name goes to the creation.
  const form = useForm({ name: group?.name ?? '' });
  const { draft, opened } = form;
  return (
    <GroupFormPage
      of="snippets"
      isNew={!group}
      form={form}
      store={(asOpened) =>
        group ? updateSnippetGroup(group.id, draft, asOpened(opened)) : createSnippetGroup(draft.name)
      }
    />
  );
}
