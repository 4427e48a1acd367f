import { Dialog } from '@base-ui/react/dialog';
import { type CSSProperties, type ReactNode, useRef } from 'react';
import { useIsFocused } from '#ui/navigation/screen.tsx';
import styles from './app-modal.module.css';
import { classNames } from './class-names.ts';
import { useKeyboardOverlap } from './keyboard-overlap.ts';
import { useLayer } from './use-layer.ts';

export interface AppModalProps {
  visible: boolean;
  /** What a screen reader calls the layer. */
  accessibilityLabel: string;
  /** Whether a tap outside and the system's back close it. */
  dismissible?: boolean;
  /** Keeps the content above the on-screen keyboard. */
  keyboardAware?: boolean;
  frameStyle?: CSSProperties;
  /** The user wants to close it; the owner then sets `visible`. */
  onClose: () => void;
  /** It has slid away. */
  onClosed?: (() => void) | undefined;
  children: ReactNode;
}

/** What page sheet, dialog and full-screen layer have in common. */
export function AppModal({
  visible,
  dismissible = true,
  onClose,
  onClosed,
  ...rest
}: AppModalProps & Presentation) {
  // It goes and comes back with its screen, and what is in it stays as it was.
  const isShown = useIsFocused() && visible;
  const { onOpenChange, finalFocus } = useLayer({ visible: isShown, dismissible, onClose });
  return (
    <Dialog.Root
      open={isShown}
      disablePointerDismissal={!dismissible}
      onOpenChange={onOpenChange}
      onOpenChangeComplete={(open) => {
        if (!open && !visible) onClosed?.();
      }}
    >
      <Dialog.Portal keepMounted={visible}>
        <ModalFrame {...rest} finalFocus={finalFocus} />
      </Dialog.Portal>
    </Dialog.Root>
  );
}

interface Presentation {
  presentation: 'pageSheet' | 'dialog' | 'fullScreen';
}

interface ModalFrameProps
  extends Omit<AppModalProps, 'visible' | 'dismissible' | 'onClose' | 'onClosed'>,
    Presentation {
  finalFocus: () => boolean;
}

/** Mounted only while the layer is open. */
function ModalFrame({
  accessibilityLabel,
  keyboardAware = true,
  frameStyle,
  presentation,
  finalFocus,
  children,
}: ModalFrameProps) {
  const viewport = useRef<HTMLDivElement>(null);
  const popup = useRef<HTMLDivElement>(null);
  const overlap = useKeyboardOverlap(viewport);
  return (
    <>
      <Dialog.Backdrop className={styles.backdrop} forceRender />
      <Dialog.Viewport
        ref={viewport}
        data-presentation={presentation}
        className={classNames(styles.viewport, styles[presentation])}
        style={keyboardAware && overlap > 0 ? { paddingBottom: overlap } : undefined}
      >
        <Dialog.Popup
          ref={popup}
          aria-label={accessibilityLabel}
          className={styles.frame ?? ''}
          style={frameStyle}
          // Only a field that asks for the focus gets it: another one would bring up the keyboard.
          initialFocus={() => !popup.current?.contains(document.activeElement) && popup.current}
          finalFocus={finalFocus}
        >
          {children}
        </Dialog.Popup>
      </Dialog.Viewport>
    </>
  );
}
