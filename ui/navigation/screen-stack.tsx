/*
 * Draws the tabs and the screens above them from the state in `screenStack`. Each gets a place,
 * which `StackScreen` receives along with the transition. A closing screen stays drawn until its
 * `onClosed` removes it from that state.
 */
import { memo, type ReactNode, useCallback, useMemo, useSyncExternalStore } from 'react';
import type { OpenScreen, ScreenParameters } from './open-screens.ts';
import { routeOf, type Transition } from './routes.ts';
import { PathContext } from './screen.tsx';
import { ScreenContent } from './screen-content.tsx';
import type { Place } from './screen-motion.ts';
import styles from './screen-stack.module.css';
import { screenStack } from './screen-stack-state.ts';
import { StackScreen } from './stack-screen.tsx';

/**
 * One shared object, so that the tabs get the same parameters at each render.
 */
const noParameters: ScreenParameters = {};

/** The tabs, given as children, and above them every open screen. */
export function ScreenStack({ children }: { children: ReactNode }) {
  const { open, shown, transition } = useSyncExternalStore(screenStack.listen, screenStack.get);
  // Taken from `open`, since the last of `shown` may be a screen on its way out. With none open,
  // the tabs are the front.
  const front = open.screens.at(-1);
  return (
    <div className={styles.stack}>
      <StackScreen place={front ? 'behind' : 'front'} transition={transition} parameters={noParameters}>
        {children}
      </StackScreen>
      {shown.map(({ screen, isClosing }) => (
        <PushedScreen
          key={screen.key}
          screen={screen}
          place={isClosing ? 'closing' : screen.key === front?.key ? 'front' : 'behind'}
          transition={transition}
        />
      ))}
    </div>
  );
}

interface PushedScreenProps {
  screen: OpenScreen;
  place: Place;
  transition: Transition;
}

/**
 * `memo` skips screens whose entry, place and transition are all unchanged; changes to the stack
 * keep the entries of untouched screens as the same objects.
 */
const PushedScreen = memo(function PushedScreen({ screen, place, transition }: PushedScreenProps) {
  const { key, path, parameters } = screen;
  // The same element each time, so that moving a screen draws nothing in it anew.
  const content = useMemo(
    () => (
      <PathContext value={path}>
        <ScreenContent path={path} />
      </PathContext>
    ),
    [path],
  );
  const remove = useCallback(() => screenStack.remove(key), [key]);
  return (
    <StackScreen
      place={place}
      transition={transition}
      parameters={parameters}
      swipeBack={routeOf(path).swipeBack !== false}
      onClosed={remove}
    >
      {content}
    </StackScreen>
  );
});
