import type { ReactNode } from 'react';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useAdaptiveLayout } from '#ui/layout/adaptive-layout.ts';
import { FormMessage } from './form-message.tsx';
import styles from './form-page.module.css';
import { FormScroll } from './form-scroll.tsx';
import { NavigationAction } from './navigation-action.tsx';
import { NavigationBar } from './navigation-bar.tsx';
import { Screen } from './screen.tsx';

interface FormPageProps {
  title: string;
  /** Why the last save, or the loading of the form, has failed: stands still above the fields. */
  message?: string | null;
  /** What goes on, in the same place. */
  notice?: ReactNode;
  saveLabel?: string | undefined;
  showSaveAction?: boolean;
  /** The caller's save is running: nothing else may start, and the page stays. */
  saving?: boolean;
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
  message = null,
  notice,
  saveLabel,
  showSaveAction = true,
  saving = false,
  canSave = false,
  onSave,
  onBack,
  contentKey,
  children,
}: FormPageProps) {
  const { t } = useTranslation('common');
  const { horizontalPadding } = useAdaptiveLayout();
  return (
    <Screen>
      <NavigationBar
        title={title}
        contentMaxWidth={680}
        backDisabled={saving}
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
        <FormMessage message={message} />
        {notice}
      </div>
      <FormScroll key={contentKey}>{children}</FormScroll>
    </Screen>
  );
}
