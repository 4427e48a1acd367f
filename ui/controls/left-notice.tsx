import type { FormState } from '#ui/form/use-form.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { FormNotice } from './form-notice.tsx';

/** Above a form that goes on with what an earlier page has left unsaved. */
export function LeftNotice({ form: { discardLeft } }: { form: FormState }) {
  const { t } = useTranslation('common');
  if (!discardLeft) return null;
  return <FormNotice text={t('leftForm.title')} actionLabel={t('leftForm.discard')} onAction={discardLeft} />;
}
