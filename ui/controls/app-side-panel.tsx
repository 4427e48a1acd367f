import { type ReactNode, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { useBackCloses } from '#ui/navigation/screen.tsx';
import styles from './app-side-panel.module.css';
import { belongsToInputMethod } from './belongs-to-input-method.ts';
import { followPanelDrag, slidePanel } from './side-panel-motion.ts';
import { useOpener } from './use-opener.ts';

interface AppSidePanelProps {
  visible: boolean;
  /** What a screen reader calls the panel. */
  accessibilityLabel: string;
  /** A drag from the left edge, Escape or the system's back wants to close it; the owner then sets `visible`. */
  onClose: () => void;
  children: ReactNode;
}

/** Slides in from the right and covers its parent, which needs a position of its own. */
export function AppSidePanel({ visible, accessibilityLabel, onClose, children }: AppSidePanelProps) {
  const [isMounted, setIsMounted] = useState(visible);
  if (visible && !isMounted) setIsMounted(true);
  const panel = useRef<HTMLDivElement>(null);
  useBackCloses(visible, onClose);
  const giveBackFocus = useEffectEvent(useOpener(visible));

  useLayoutEffect(() => {
    const node = panel.current;
    if (!node) return;
    void slidePanel(node, visible).then((hasArrived) => {
      if (hasArrived && !visible) setIsMounted(false);
    });
    if (!visible) return;
    const release = holdFocus(node);
    return () => {
      release();
      giveBackFocus();
    };
  }, [visible]);

  if (!isMounted) return null;
  return (
    <div
      ref={panel}
      role="dialog"
      aria-label={accessibilityLabel}
      className={styles.panel}
      tabIndex={-1}
      inert={!visible}
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || belongsToInputMethod(event)) return;
        event.stopPropagation();
        onClose();
      }}
    >
      {children}
      <div className={styles.edge} onPointerDown={(down) => followPanelDrag(down, onClose)} />
    </div>
  );
}

/** Brings the focus into the panel and keeps it out of what lies below. */
function holdFocus(panel: HTMLElement): () => void {
  const covered = [...(panel.parentElement?.children ?? [])].filter(
    (node): node is HTMLElement => node !== panel && node instanceof HTMLElement && !node.inert,
  );
  for (const node of covered) node.inert = true;
  if (!panel.contains(document.activeElement)) panel.focus({ preventScroll: true });
  return () => {
    for (const node of covered) node.inert = false;
  };
}
