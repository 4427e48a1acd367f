import type { Unlisten } from '#contract/listen.ts';
import { type OpenScreen, type OpenScreens, onlyHosts } from './open-screens.ts';
import { routeOf, type Transition } from './routes.ts';

export interface ShownScreen {
  screen: OpenScreen;
  /** Still on its way out of the window. */
  isClosing: boolean;
}

export interface ScreenStackState {
  open: OpenScreens;
  /** The screens above the tabs, from the lowest. */
  shown: readonly ShownScreen[];
  /** How the last change moves. */
  transition: Transition;
}

let state: ScreenStackState = { open: onlyHosts, shown: [], transition: 'none' };
const listeners = new Set<() => void>();

export const screenStack = {
  get: () => state,

  listen(listener: () => void): Unlisten {
    listeners.add(listener);
    return () => listeners.delete(listener);
  },

  show(open: OpenScreens, how: { animated: boolean }): void {
    if (open === state.open) return;
    const transition = how.animated ? transitionBetween(state.open.screens, open.screens) : 'none';
    state = { open, shown: shownScreens(state, open, transition), transition };
    changed();
  },

  /** A closing screen has left the window. */
  remove(key: string): void {
    state = {
      ...state,
      shown: state.shown.filter(({ screen, isClosing }) => !isClosing || screen.key !== key),
    };
    changed();
  },
};

function changed() {
  for (const listener of listeners) listener();
}

function transitionBetween(before: readonly OpenScreen[], after: readonly OpenScreen[]): Transition {
  const moving = after.length > before.length ? after.at(-1) : after.length < before.length && before.at(-1);
  return moving ? (routeOf(moving.path).transition ?? 'slide') : 'none';
}

/** What is open now, with the screens that are still closing at their old places among them. */
function shownScreens(before: ScreenStackState, open: OpenScreens, transition: Transition): ShownScreen[] {
  const shown = open.screens.map((screen) => ({ screen, isClosing: false }));
  const closingFront = transition !== 'none' && before.open.screens.at(-1);
  for (const [index, { screen, isClosing }] of before.shown.entries()) {
    const isOpen = open.screens.some(({ key }) => key === screen.key);
    if (isOpen || !(isClosing || screen === closingFront)) continue;
    const below = before.shown[index - 1]?.screen.key;
    shown.splice(shown.findIndex((other) => other.screen.key === below) + 1, 0, { screen, isClosing: true });
  }
  return shown;
}
