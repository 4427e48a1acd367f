import { Dialog } from '@base-ui/react/dialog';
import { useRef, useState, useSyncExternalStore } from 'react';
import type { AlertButton } from '#contract/platform.ts';
import styles from './alert-dialog.module.css';
import { alertQueue } from './alert-queue.ts';
import { Button } from './button.tsx';
import { classNames } from './class-names.ts';
import { colorSchemeInFront } from './front-layer.ts';
import { ScrollPart } from './scroll-part.tsx';
import { useIsSeen } from './use-is-seen.ts';
import { useLayer } from './use-layer.ts';

const variants = { default: 'default', cancel: 'secondary', destructive: 'danger' } as const;

/** Stands once in the app and shows what is asked through `alertQueue`. */
export function AlertDialog() {
  const shown = useSyncExternalStore(alertQueue.listen, alertQueue.shown);
  const popup = useRef<HTMLDivElement>(null);
  const isOpen = shown?.isOpen ?? false;
  const { onOpenChange, finalFocus } = useLayer({
    visible: isOpen,
    dismissible: shown?.question.dismissible ?? false,
    onClose: () => alertQueue.answer(null),
  });
  const isSeen = useIsSeen(shown?.question, true);
  /** With the colours of what the question comes up over. */
  const [drawn, setDrawn] = useState<{ question: unknown; colorScheme: string }>();
  if (shown && shown.question !== drawn?.question)
    setDrawn({ question: shown.question, colorScheme: colorSchemeInFront() });
  if (!shown) return null;

  const { title, message, buttons, dismissible } = shown.question;
  return (
    <Dialog.Root
      open={isOpen}
      disablePointerDismissal={!dismissible}
      onOpenChange={onOpenChange}
      onOpenChangeComplete={(open) => {
        if (!open) alertQueue.showNext();
      }}
    >
      <Dialog.Portal>
        <Dialog.Backdrop className={styles.backdrop} forceRender />
        <Dialog.Viewport className={styles.viewport}>
          <Dialog.Popup
            ref={popup}
            role="alertdialog"
            className={styles.dialog}
            style={{ colorScheme: drawn?.colorScheme }}
            // The question may come up while the user types into a terminal: no key may press a button by accident.
            initialFocus={popup}
            finalFocus={finalFocus}
          >
            <Dialog.Title className={styles.title}>{title}</Dialog.Title>
            {message && (
              <ScrollPart>
                <Dialog.Description className={styles.message}>{message}</Dialog.Description>
              </ScrollPart>
            )}
            <fieldset
              className={classNames(styles.buttons, buttons.length > 2 && styles.stacked)}
              aria-disabled={!isSeen}
            >
              {buttons.map((button: AlertButton<string>) => (
                <Button
                  key={button.id}
                  variant={variants[button.role]}
                  className={styles.button}
                  label={button.label}
                  onClick={() => alertQueue.answer(button.id)}
                />
              ))}
            </fieldset>
          </Dialog.Popup>
        </Dialog.Viewport>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
