import { type CSSProperties, type ReactNode, useRef } from 'react';
import styles from './swipeable-row.module.css';

export interface SwipeRowAction {
  label: string;
  /** Names the row too: "Delete rule 3". */
  accessibilityLabel: string;
  tone?: 'danger' | 'neutral';
  onPress: () => void;
}

interface SwipeableRowProps {
  actions: readonly SwipeRowAction[];
  containerStyle?: CSSProperties;
  childrenContainerStyle?: CSSProperties;
  /** The row. */
  children: ReactNode;
}

/**
 * A row that is pushed aside to uncover its actions. It scrolls sideways, so finger, trackpad and the browser's own
 * physics move it, and an action that gets the focus comes into sight by itself.
 */
export function SwipeableRow({
  actions,
  containerStyle,
  childrenContainerStyle,
  children,
}: SwipeableRowProps) {
  const scroller = useRef<HTMLDivElement>(null);
  if (actions.length === 0) return children;

  const scrollTo = (left: number) => scroller.current?.scrollTo({ left, behavior: 'smooth' });
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: everything that it does can be done with the buttons.
    <div
      ref={scroller}
      className={styles.scroller}
      style={containerStyle}
      onBlur={({ currentTarget, relatedTarget }) => {
        if (relatedTarget && !currentTarget.contains(relatedTarget)) scrollTo(0);
      }}
      // For a mouse, which can't swipe.
      onContextMenu={(event) => {
        event.preventDefault();
        scrollTo(event.currentTarget.scrollWidth);
      }}
    >
      <div
        className={styles.surface}
        style={childrenContainerStyle}
        onClickCapture={(event) => {
          // A tap on a row that stands aside only brings it back.
          if (!scroller.current?.scrollLeft) return;
          event.preventDefault();
          event.stopPropagation();
          scrollTo(0);
        }}
      >
        {children}
      </div>
      {actions.map(({ label, accessibilityLabel, tone = 'primary', onPress }) => (
        <button
          key={accessibilityLabel}
          type="button"
          className={`${styles.action} ${styles[tone]}`}
          aria-label={accessibilityLabel}
          onClick={() => {
            scrollTo(0);
            requestAnimationFrame(() => onPress());
          }}
        >
          {label}
        </button>
      ))}
    </div>
  );
}
