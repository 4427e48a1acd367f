import { longUnsaved } from '#core/localization/long-unsaved.ts';
import type { FormState } from '#ui/form/use-form.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { FormNotice } from './form-notice.tsx';

/** Above a form that goes on with what an earlier page has left unsaved. */
export function LeftNotice({ form: { discardLeft, leftSince } }: { form: FormState }) {
  const { t } = useTranslation('common');
  if (!discardLeft) return null;
  const date = longUnsaved(leftSince);
  const text = date ? t('leftForm.titleSince', { date }) : t('leftForm.title');
  return <FormNotice text={text} actionLabel={t('leftForm.discard')} onAction={discardLeft} />;
}
