/*
 * Renders a scrolling page body with a centred column inside. The scroller's element is shared by
 * `useKeyboardOverlap`, which measures and scrolls it, and by the caller's ref. The measured
 * overlap comes back as extra padding under the content.
 */
import { type ComponentPropsWithRef, type CSSProperties, useImperativeHandle, useRef } from 'react';
import { useAdaptiveLayout } from '#ui/layout/adaptive-layout.ts';
import { type ContentWidth, contentMaxWidth } from '#ui/layout/content-width.ts';
import { classNames } from './class-names.ts';
import { useKeyboardOverlap } from './keyboard-overlap.ts';
import { NavigationHeaderParentInsetProvider } from './navigation-header.tsx';
import styles from './page-scroll.module.css';

export interface PageScrollProps extends ComponentPropsWithRef<'div'> {
  contentWidth?: ContentWidth;
  /** `navigation`: for a page whose header scrolls with its content. */
  variant?: 'default' | 'navigation';
  contentContainerStyle?: CSSProperties;
}

/** The body of a page: a column of readable width that scrolls and keeps the focused field above the keyboard. */
export function PageScroll({
  contentWidth = 'list',
  variant = 'default',
  contentContainerStyle,
  className,
  children,
  ref,
  ...rest
}: PageScrollProps) {
  const { horizontalPadding, isCompact } = useAdaptiveLayout();
  const scroller = useRef<HTMLDivElement>(null);
  // The hook needs a ref of its own, so the caller's ref is handed the same element here.
  useImperativeHandle(ref, () => scroller.current as HTMLDivElement, []);
  const overlap = useKeyboardOverlap(scroller);
  const isNavigation = variant === 'navigation';

  // The bottom padding grows with the keyboard: an overlap of 300 gives 340 pixels plus the safe
  // area, without which the last fields could not be scrolled clear of it. The caller's style
  // comes last, so a `paddingBottom` in it replaces this room.
  const column: CSSProperties = {
    maxWidth: contentMaxWidth(contentWidth),
    gap: isNavigation ? 16 : 24,
    paddingInline: horizontalPadding,
    paddingTop: isNavigation ? 8 : isCompact ? 16 : 20,
    paddingBottom: `calc(${40 + overlap}px + env(safe-area-inset-bottom))`,
    ...contentContainerStyle,
  };
  return (
    <div ref={scroller} className={classNames(styles.scroll, className)} data-page-scroll {...rest}>
      <div className={styles.column} style={column}>
        <NavigationHeaderParentInsetProvider inset={isNavigation ? horizontalPadding : 0}>
          {children}
        </NavigationHeaderParentInsetProvider>
      </div>
    </div>
  );
}
