/*
 * Lays out a header row with a back or close button, a title and an action, and keeps the title
 * centred by giving it the same inset on both sides. That inset comes from `useTitleInset`, which
 * measures both side slots and follows their changes in size. The header writes its own inset into
 * a custom property, and the provider writes that of the surrounding page into another, so the
 * stylesheet can take both into account without any React context.
 */
import { ChevronLeft, X } from 'lucide-react';
import { type CSSProperties, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useAdaptiveLayout } from '#ui/layout/adaptive-layout.ts';
import { classNames } from './class-names.ts';
import { Name } from './name.tsx';
import { NavigationSheetIconAction } from './navigation-action.tsx';
import styles from './navigation-header.module.css';
import { Text } from './text.tsx';

export interface NavigationHeaderProps {
  title: string;
  /** The title is the name of a server or the like. */
  hasName?: boolean;
  subtitle?: string | undefined;
  /** Stands right after the title, or in its place when the title is empty. */
  titleAccessory?: ReactNode;
  /** At the right end. */
  action?: ReactNode;
  backHidden?: boolean;
  backAccessibilityLabel?: string | undefined;
  backDisabled?: boolean;
  onBack?: () => void;
  variant?: 'default' | 'sheet';
}

/**
 * In pixels, the least width of each side slot. The same number is the lower bound of the title's
 * inset, so a hidden back button or a missing action does not shift the title.
 */
const slotWidth = { default: 72, sheet: 56 };

/** A row with a title that stays in the middle of the screen whatever stands beside it. */
export function NavigationHeader({
  title,
  hasName = false,
  subtitle,
  titleAccessory,
  action,
  backHidden = false,
  backAccessibilityLabel,
  backDisabled = false,
  onBack,
  variant = 'default',
}: NavigationHeaderProps) {
  const { t } = useTranslation('common');
  const { horizontalPadding } = useAdaptiveLayout();
  const isSheet = variant === 'sheet';
  const { left, right, titleInset } = useTitleInset(slotWidth[variant]);
  const ownInset = isSheet ? 16 : horizontalPadding;

  // A sheet is closed and a page is left backwards, so the default name follows the variant, as
  // does the icon below.
  const backLabel = backAccessibilityLabel ?? t(isSheet ? 'actions.close' : 'actions.back');
  const back = isSheet ? (
    <NavigationSheetIconAction accessibilityLabel={backLabel} disabled={backDisabled} onPress={onBack}>
      <X size={27} strokeWidth={2.25} />
    </NavigationSheetIconAction>
  ) : (
    <button
      type="button"
      className={styles.back}
      aria-label={backLabel}
      disabled={backDisabled}
      onClick={onBack}
    >
      <ChevronLeft size={27} strokeWidth={2.25} />
    </button>
  );

  return (
    <header
      className={classNames(styles.header, styles[variant])}
      style={{ '--own-inset': `${ownInset}px` } as CSSProperties}
    >
      <div className={styles.row}>
        <div ref={left} className={styles.left} style={{ minWidth: slotWidth[variant] }}>
          {!backHidden && back}
        </div>
        <div className={styles.titleArea} style={{ insetInline: titleInset }}>
          {title &&
            (hasName ? (
              <Name as="h1" name={title} className={styles.title} aria-label={title} />
            ) : (
              <Text as="h1" lines={isSheet ? 2 : 1} className={styles.title}>
                {title}
              </Text>
            ))}
          {titleAccessory && <div className={styles.accessory}>{titleAccessory}</div>}
        </div>
        <div ref={right} className={styles.right} style={{ minWidth: slotWidth[variant] }}>
          {action}
        </div>
      </div>
      {subtitle && (
        <Text as="p" lines={2} className={styles.subtitle}>
          {subtitle}
        </Text>
      )}
    </header>
  );
}

/** Tells the headers inside how far their page has already indented them. */
export function NavigationHeaderParentInsetProvider({
  inset,
  children,
}: {
  inset: number;
  children: ReactNode;
}) {
  return (
    <div className={styles.parentInset} style={{ '--parent-inset': `${inset}px` } as CSSProperties}>
      {children}
    </div>
  );
}

/**
 * Returns refs for the two slots and the inset that keeps the title clear of the wider one. Both
 * refs must be attached to elements that are there from the first render on, because the effect
 * runs only once and observes what it finds then.
 */
function useTitleInset(base: number) {
  const left = useRef<HTMLDivElement>(null);
  const right = useRef<HTMLDivElement>(null);
  const [widest, setWidest] = useState(0);
  // A layout effect measures before the browser paints, so the title does not first appear at the
  // wrong inset.
  useLayoutEffect(() => {
    const measure = () => {
      const widths = [left, right].map((slot) => slot.current?.getBoundingClientRect().width ?? 0);
      // Rounded up, so that a fraction of a pixel neither lets the title touch the slot nor causes
      // a render for each tiny change.
      setWidest(Math.ceil(Math.max(...widths)));
    };
    measure();
    const observer = new ResizeObserver(measure);
    for (const slot of [left, right]) if (slot.current) observer.observe(slot.current);
    return () => observer.disconnect();
  }, []);
  // With a base of 72 and slots of 72 and 110.4 pixels, the widest is 111 and the title gets 115
  // on both sides; the 4 is a gap.
  return { left, right, titleInset: Math.max(base, widest) + 4 };
}
