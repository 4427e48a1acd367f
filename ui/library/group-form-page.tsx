import type { ReactNode } from 'react';
import { GroupedSection } from '#ui/controls/card.tsx';
import { FormPage } from '#ui/controls/form-page.tsx';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { toast } from '#ui/controls/toast.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { useSaving } from './use-saving.ts';

interface GroupFormPageProps {
  /** What is grouped, which is also where its texts stand. */
  of: 'hosts' | 'snippets';
  isNew: boolean;
  name: string;
  onChangeName: (name: string) => void;
  /** Why something else on the page couldn't be loaded. */
  error?: string | null;
  store: () => Promise<unknown>;
  /** Further fields. */
  children?: ReactNode;
}

/** Names a group. It closes once it is stored. */
export function GroupFormPage({ of, isNew, name, onChangeName, error, store, children }: GroupFormPageProps) {
  const { t } = useTranslation(of);
  const { t: commonText } = useTranslation('common');
  const { saving, message, save } = useSaving();
  return (
    <FormPage
      title={t(isNew ? 'groupManagement.createTitle' : 'groupManagement.editTitle')}
      message={message ?? error ?? null}
      saveLabel={commonText(isNew ? 'actions.create' : 'actions.save')}
      saving={saving}
      canSave={name.trim() !== ''}
      onSave={() =>
        save(async () => {
          await store();
          toast.success(t(isNew ? 'groupManagement.created' : 'groupManagement.updated'));
          navigation.back();
        })
      }
      onBack={navigation.back}
    >
      <GroupedSection>
        <InlineField
          label={t('groupManagement.name')}
          required
          value={name}
          onChangeText={onChangeName}
          placeholder={t('groupManagement.namePlaceholder')}
          autoCapitalize="sentences"
          returnKeyType="done"
        />
      </GroupedSection>
      {children}
    </FormPage>
  );
}
