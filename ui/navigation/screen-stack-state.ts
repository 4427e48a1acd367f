import { createObserved } from '#platform/observed.ts';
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

const state = createObserved<ScreenStackState>({ open: onlyHosts, shown: [], transition: 'none' });

export const screenStack = {
  get: state.get,
  listen: state.listen,

  show(open: OpenScreens, how: { animated: boolean }): void {
    const before = state.get();
    if (open === before.open) return;
    const transition = how.animated ? transitionBetween(before.open.screens, open.screens) : 'none';
    state.set({ open, shown: shownScreens(before, open, transition), transition });
  },

  /** A closing screen has left the window. */
  remove(key: string): void {
    const before = state.get();
    const shown = before.shown.filter(({ screen, isClosing }) => !isClosing || screen.key !== key);
    state.set({ ...before, shown });
  },
};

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
