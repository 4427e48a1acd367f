import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { useTranslation } from '../language/use-translation.ts';
import { useAdaptiveLayout } from '../layout/adaptive-layout.ts';
import { FormMessage } from './form-message.tsx';
import styles from './form-page.module.css';
import { NavigationAction } from './navigation-action.tsx';
import { NavigationBar } from './navigation-bar.tsx';
import { PageScroll } from './page-scroll.tsx';
import { Screen } from './screen.tsx';

interface FormPageProps {
  title: string;
  /** Why the last save, or the loading of the form, has failed: stands still above the fields. */
  message?: string | null;
  saveLabel?: string | undefined;
  showSaveAction?: boolean;
  /** The caller's save is running: nothing else may start, and the page stays. */
  saving?: boolean;
  canSave?: boolean;
  onSave: () => void;
  onBack: () => void;
  /** Another key builds the content anew, with its fields and the place it was scrolled to. */
  contentKey?: string;
  initialScrollOffset?: number;
  onScrollOffsetChange?: (offset: number) => void;
  children: ReactNode;
}

/** A whole page for creating or editing a record. */
export function FormPage({
  title,
  message = null,
  saveLabel,
  showSaveAction = true,
  saving = false,
  canSave = false,
  onSave,
  onBack,
  contentKey,
  initialScrollOffset = 0,
  onScrollOffsetChange,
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
      </div>
      <FormScroll key={contentKey} initialOffset={initialScrollOffset} onOffsetChange={onScrollOffsetChange}>
        {children}
      </FormScroll>
    </Screen>
  );
}

interface FormScrollProps {
  initialOffset: number;
  onOffsetChange: ((offset: number) => void) | undefined;
  children: ReactNode;
}

function FormScroll({ initialOffset, onOffsetChange, children }: FormScrollProps) {
  const scroller = useRef<HTMLDivElement>(null);
  const startOffset = useRef(initialOffset);
  useLayoutEffect(() => {
    scroller.current?.scrollTo({ top: startOffset.current, behavior: 'instant' });
  }, []);
  return (
    <PageScroll
      ref={scroller}
      contentWidth="form"
      onScroll={(event) => onOffsetChange?.(event.currentTarget.scrollTop)}
      onKeyDown={(event) => {
        if (event.key === 'Enter' && !event.nativeEvent.isComposing) focusNextField(event.currentTarget);
      }}
    >
      {children}
    </PageScroll>
  );
}

/** The return key goes from field to field and puts the keyboard away after the last. */
function focusNextField(form: HTMLElement): void {
  const fields = [...form.querySelectorAll<HTMLInputElement>('input:not([type=radio]):enabled')];
  const index = fields.indexOf(document.activeElement as HTMLInputElement);
  if (index < 0) return;
  const next = fields[index + 1];
  if (next) next.focus();
  else fields[index]?.blur();
}
