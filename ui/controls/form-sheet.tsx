import { Check } from 'lucide-react';
import { type CSSProperties, Fragment, type ReactNode } from 'react';
import type { FormState } from '#ui/form/use-form.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useAdaptiveLayout } from '#ui/layout/adaptive-layout.ts';
import { AppPageSheet } from './app-page-sheet.tsx';
import { FormMessage } from './form-message.tsx';
import { FormScroll } from './form-scroll.tsx';
import styles from './form-sheet.module.css';
import { LeftNotice } from './left-notice.tsx';
import { NavigationAction, NavigationSheetIconAction } from './navigation-action.tsx';
import { NavigationBar } from './navigation-bar.tsx';

interface FormSheetProps {
  visible: boolean;
  title: string;
  /** Stands in the title's place. */
  headerCenter?: ReactNode;
  /** For a sheet in which the user types. */
  form?: FormState;
  /** Why the last save has failed: stands still above the content. */
  message?: string | null;
  saveLabel?: string | undefined;
  /** `done`: a check mark in place of the text. */
  saveActionVariant?: 'text' | 'done';
  showSaveAction?: boolean;
  closeLabel?: string | undefined;
  /** The caller is busy: nothing else may start, and the sheet stays unless `isHeld` says otherwise. */
  saving?: boolean;
  isHeld?: boolean;
  canSave?: boolean;
  onSave?: () => void;
  onClose: () => void;
  onClosed?: (() => void) | undefined;
  /** False: for content that scrolls by itself. */
  scrollable?: boolean;
  /** Another key builds the content anew, with its fields and the place it was scrolled to. */
  contentKey?: string;
  /** The colours of a panel below it that has its own. */
  frameStyle?: CSSProperties | undefined;
  children: ReactNode;
}

/** A form or a picker above a screen. */
export function FormSheet({
  visible,
  title,
  headerCenter,
  form,
  message = form?.message ?? null,
  saveLabel,
  saveActionVariant = 'text',
  showSaveAction = true,
  closeLabel,
  saving = form?.saving ?? false,
  isHeld = form?.isHeld ?? saving,
  canSave = false,
  onSave,
  onClose,
  onClosed,
  scrollable = true,
  contentKey,
  frameStyle,
  children,
}: FormSheetProps) {
  const { t } = useTranslation('common');
  const { isCompact } = useAdaptiveLayout();
  const label = saveLabel ?? t('actions.save');

  return (
    <AppPageSheet
      visible={visible}
      accessibilityLabel={title}
      dismissible={!isHeld}
      {...(frameStyle && { frameStyle })}
      onClose={onClose}
      onClosed={onClosed}
    >
      <NavigationBar
        variant="sheet"
        title={headerCenter ? '' : title}
        titleAccessory={headerCenter}
        backAccessibilityLabel={closeLabel ?? t('actions.cancel')}
        backDisabled={isHeld}
        onBack={onClose}
        action={showSaveAction && saveAction()}
      />
      <div className={styles.message}>
        <FormMessage message={message} />
        {form && <LeftNotice form={form} />}
      </div>
      {scrollable ? (
        <FormScroll
          key={contentKey}
          onEnter={showSaveAction && canSave && !saving ? (onSave ?? null) : null}
          contentContainerStyle={{
            gap: 20,
            maxWidth: isCompact ? undefined : 672,
            paddingInline: 16,
            paddingTop: 18,
          }}
        >
          {children}
        </FormScroll>
      ) : (
        <div className={styles.still}>
          <Fragment key={contentKey}>{children}</Fragment>
        </div>
      )}
    </AppPageSheet>
  );

  function saveAction() {
    if (saveActionVariant === 'text') {
      return <NavigationAction label={label} loading={saving} disabled={!canSave} onPress={onSave} />;
    }
    return (
      <NavigationSheetIconAction
        accessibilityLabel={label}
        loading={saving}
        disabled={!canSave}
        onPress={onSave}
      >
        <Check size={27} strokeWidth={2.5} className={styles.done} />
      </NavigationSheetIconAction>
    );
  }
}

/** What was chosen or typed in it counts once the user is done. */
export function DoneSheet(props: Omit<FormSheetProps, 'saveLabel' | 'saveActionVariant'>) {
  const { t } = useTranslation('common');
  return <FormSheet canSave saveLabel={t('actions.done')} saveActionVariant="done" {...props} />;
}
