import { type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';
import { hasOnScreenKeyboard } from '#platform/page/keyboard.ts';
import { announce } from '#ui/controls/announce.ts';
import { returnFocus } from '#ui/controls/return-focus.ts';
import { tellArrival } from '#ui/controls/steady-input.ts';
import { followEdgeSwipe } from './edge-swipe.ts';
import type { ScreenParameters } from './open-screens.ts';
import type { Transition } from './routes.ts';
import { FocusContext, ParametersContext } from './screen.tsx';
import { moveScreen, type Place } from './screen-motion.ts';
import styles from './screen-stack.module.css';

interface StackScreenProps {
  place: Place;
  transition: Transition;
  swipeBack?: boolean;
  parameters: ScreenParameters;
  onClosed?: () => void;
  children: ReactNode;
}

/** One screen of the stack. Covered ones keep their state and their scrolling, but are neither laid out nor painted. */
export function StackScreen({
  place,
  transition,
  swipeBack = false,
  parameters,
  onClosed,
  children,
}: StackScreenProps) {
  const section = useRef<HTMLElement>(null);
  const lastPlace = useRef<Place | null>(null);
  const lastFocus = useRef<Element | null>(null);

  useLayoutEffect(() => {
    const node = section.current;
    const from = lastPlace.current;
    lastPlace.current = place;
    if (!node || from === place) return;
    void moveScreen(node, transition, from, place).then((hasArrived) => {
      if (hasArrived && place === 'closing') onClosed?.();
    });
    if (place !== 'front') return;
    tellArrival();
    takeFocus(node, lastFocus.current);
  }, [place, transition, onClosed]);

  const canSwipe = swipeBack && place === 'front';
  useEffect(() => {
    return canSwipe && section.current ? followEdgeSwipe(section.current) : undefined;
  }, [canSwipe]);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: when the screen is covered, the focus may already be in the menu that opened the next one.
    <section
      ref={section}
      className={styles.screen}
      data-place={place}
      inert={place !== 'front'}
      tabIndex={-1}
      onFocus={({ currentTarget, target }) => {
        if (currentTarget.contains(target)) lastFocus.current = target;
      }}
    >
      <ParametersContext value={parameters}>
        <FocusContext value={place === 'front'}>{children}</FocusContext>
      </ParametersContext>
    </section>
  );
}

/** Keyboard and screen reader go on where they were before the screen was covered, in a new one at its beginning. */
function takeFocus(screen: HTMLElement, earlier: Element | null) {
  if (screen.contains(document.activeElement)) return;
  // On a touch screen, focusing a field would bring up the keyboard.
  const isUnwanted = earlier?.matches('input, textarea') && hasOnScreenKeyboard();
  const target = earlier instanceof HTMLElement && earlier.isConnected && !isUnwanted ? earlier : screen;
  // It has no name: as a landmark, it would stand around the page's own.
  if (target === screen) announce(screen.querySelector('h1')?.textContent ?? '');
  returnFocus(target);
}
