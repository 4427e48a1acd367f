import type { ReactNode } from 'react';
import type { FormState } from '#ui/form/use-form.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useAdaptiveLayout } from '#ui/layout/adaptive-layout.ts';
import { FormMessage } from './form-message.tsx';
import styles from './form-page.module.css';
import { FormScroll } from './form-scroll.tsx';
import { LeftNotice } from './left-notice.tsx';
import { NavigationAction } from './navigation-action.tsx';
import { NavigationBar } from './navigation-bar.tsx';
import { Screen } from './screen.tsx';

interface FormPageProps {
  title: string;
  form: FormState;
  /** Why the form could not be loaded: stands still above the fields, where the reason of a failed save does, too. */
  message?: string | null;
  /** What goes on, in the same place. */
  notice?: ReactNode;
  saveLabel?: string | undefined;
  showSaveAction?: boolean;
  canSave?: boolean;
  onSave: () => void;
  onBack: () => void;
  /** Another key builds the content anew, with its fields and the place it was scrolled to. */
  contentKey?: string;
  children: ReactNode;
}

/** A whole page for creating or editing a record. */
export function FormPage({
  title,
  form,
  message = null,
  notice,
  saveLabel,
  showSaveAction = true,
  canSave = false,
  onSave,
  onBack,
  contentKey,
  children,
}: FormPageProps) {
  const { t } = useTranslation('common');
  const { horizontalPadding } = useAdaptiveLayout();
  const { saving, isHeld } = form;
  return (
    <Screen>
      <NavigationBar
        title={title}
        contentMaxWidth={680}
        backDisabled={isHeld}
        onBack={onBack}
        action={
          showSaveAction && (
            <NavigationAction
              label={saveLabel ?? t('actions.save')}
              loading={saving}
              disabled={!canSave}
              onPress={onSave}
            />
          )
        }
      />
      <div className={styles.message} style={{ paddingInline: horizontalPadding }}>
        <FormMessage message={form.message ?? message} />
        <LeftNotice form={form} />
        {notice}
      </div>
      <FormScroll key={contentKey} onEnter={showSaveAction && canSave && !saving ? onSave : null}>
        {children}
      </FormScroll>
    </Screen>
  );
}
