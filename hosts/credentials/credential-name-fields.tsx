import type { ReactNode } from 'react';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import type { CredentialForm } from './use-credential-form.ts';

interface CredentialNameFieldsProps {
  form: Pick<CredentialForm, 'name' | 'username'> & {
    change: (texts: { name?: string; username?: string }) => void;
  };
  namePlaceholder: string;
  usernameRequired?: boolean;
  /** A further field of the same group. */
  children?: ReactNode;
}

/** What every credential has. */
export function CredentialNameFields({
  form,
  namePlaceholder,
  usernameRequired = false,
  children,
}: CredentialNameFieldsProps) {
  const { t } = useTranslation('credentials');
  return (
    <RowGroup longLines>
      <InlineField
        label={t('fields.name')}
        required
        value={form.name}
        onChangeText={(name) => form.change({ name })}
        placeholder={namePlaceholder}
        autoCapitalize="sentences"
      />
      <InlineField
        label={t('fields.username')}
        required={usernameRequired}
        value={form.username}
        onChangeText={(username) => form.change({ username })}
        placeholder={t(usernameRequired ? 'form.usernameExample' : 'form.optionalUsernameExample')}
      />
      {children}
    </RowGroup>
  );
}
