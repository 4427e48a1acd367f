import { Ellipsis } from 'lucide-react';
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
  /** The row shows a button for these and more actions itself. */
  hasMenu?: boolean;
  /** The row. */
  children: ReactNode;
}

/**
 * A row that is pushed aside to uncover its actions. It scrolls sideways, so finger, trackpad and the browser's own
 * physics move it, and an action that gets the focus comes into sight by itself.
 */
export function SwipeableRow({ actions, containerStyle, hasMenu = false, children }: SwipeableRowProps) {
  const scroller = useRef<HTMLDivElement>(null);
  /** By the user. What a program brings into sight may move the row too. */
  const isPushed = useRef(false);

  const scrollTo = (left: number) => {
    isPushed.current = left > 0;
    if (scroller.current) push(scroller.current, left);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: everything that it does can be done with the buttons.
    <div
      ref={scroller}
      // In Firefox, Tab would stop at everything that scrolls.
      tabIndex={-1}
      className={styles.scroller}
      style={containerStyle}
      onBlur={({ currentTarget, relatedTarget }) => {
        if (relatedTarget && !currentTarget.contains(relatedTarget)) scrollTo(0);
      }}
      onTouchMove={() => {
        isPushed.current = true;
      }}
      onTouchEnd={({ currentTarget }) => {
        isPushed.current &&= currentTarget.scrollLeft > 0;
      }}
      onWheel={({ deltaX }) => {
        isPushed.current ||= deltaX !== 0;
      }}
      onScroll={({ currentTarget }) => {
        if (currentTarget.scrollLeft > 0) keepAside(currentTarget);
        else isPushed.current = false;
      }}
      onContextMenu={(event) => {
        event.preventDefault();
        scrollTo(event.currentTarget.scrollWidth);
      }}
    >
      <div
        className={styles.surface}
        onClickCapture={(event) => {
          // A tap on a row that stands aside only brings it back.
          if (!scroller.current?.scrollLeft) return;
          if (isPushed.current) {
            event.preventDefault();
            event.stopPropagation();
          }
          scrollTo(0);
        }}
      >
        {children}
        {!hasMenu && (
          // For a mouse, which can't swipe. The keyboard and screen readers reach the actions themselves.
          <button
            type="button"
            tabIndex={-1}
            aria-hidden="true"
            className={styles.more}
            disabled={actions.length === 0}
            onClick={() => scrollTo(scroller.current?.scrollWidth ?? 0)}
          >
            <Ellipsis size={20} />
          </button>
        )}
      </div>
      {actions.map(({ label, accessibilityLabel, tone = 'primary', onPress }) => (
        <button
          key={accessibilityLabel}
          type="button"
          tabIndex={hasMenu ? -1 : undefined}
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

const push = (row: HTMLElement, left: number) => row.scrollTo({ left, behavior: 'smooth' });

const touches = ['pointerdown', 'focusin'] as const;

/** There is one at most: whatever else is touched, or reached with the keyboard, brings it back. */
let rowAside: HTMLElement | null = null;

function keepAside(row: HTMLElement): void {
  if (row === rowAside) return;
  if (!rowAside) for (const type of touches) addEventListener(type, bringBack, { capture: true });
  rowAside = row;
}

function bringBack({ target }: Event): void {
  if (!rowAside || rowAside.contains(target as Node)) return;
  push(rowAside, 0);
  rowAside = null;
  for (const type of touches) removeEventListener(type, bringBack, { capture: true });
}
