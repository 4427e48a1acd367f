import type { ReactNode } from 'react';
import { GroupedSection } from '#ui/controls/card.tsx';
import { FormPage } from '#ui/controls/form-page.tsx';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { toast } from '#ui/controls/toast.tsx';
import type { AsOpened, Form } from '#ui/form/use-form.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';

interface GroupFormPageProps<Draft extends { name: string }> {
  /** What is grouped, which is also where its texts stand. */
  of: 'hosts' | 'snippets';
  isNew: boolean;
  form: Form<Draft>;
  /** Why something else on the page couldn't be loaded. */
  error?: string | null;
  store: (asOpened: AsOpened) => Promise<unknown>;
  /** Further fields. */
  children?: ReactNode;
}

/** Names a group. It closes once it is stored. */
export function GroupFormPage<Draft extends { name: string }>({
  of,
  isNew,
  form,
  error = null,
  store,
  children,
}: GroupFormPageProps<Draft>) {
  const { t } = useTranslation(of);
  const { t: commonText } = useTranslation('common');
  const { name } = form.draft;
  return (
    <FormPage
      title={t(isNew ? 'groupManagement.createTitle' : 'groupManagement.editTitle')}
      form={form}
      message={error}
      saveLabel={commonText(isNew ? 'actions.create' : 'actions.save')}
      canSave={name.trim() !== ''}
      onSave={() =>
        form.save(async (asOpened) => {
          await store(asOpened);
          toast.success(t(isNew ? 'groupManagement.created' : 'groupManagement.updated'));
        }, navigation.back)
      }
      onBack={navigation.back}
    >
      <GroupedSection>
        <InlineField
          label={t('groupManagement.name')}
          required
          value={name}
          onChangeText={(text) => form.setDraft((now) => ({ ...now, name: text }))}
          placeholder={t('groupManagement.namePlaceholder')}
          autoCapitalize="sentences"
          returnKeyType="done"
        />
      </GroupedSection>
      {children}
    </FormPage>
  );
}
