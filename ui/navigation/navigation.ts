import {
  dismissedTo,
  type OpenScreen,
  type OpenScreens,
  readableParameters,
  withFrontReplaced,
  withoutFront,
  withScreen,
  withTab,
} from './open-screens.ts';
import { isTabPath, type ParametersOf, type Path, type TabPath } from './paths.ts';
import { isLoaded, loadScreen } from './routes.ts';
import { screenStack } from './screen-stack-state.ts';

/** Moves between screens. The path of a tab closes whatever covers the tabs. */
export const navigation = {
  push<Screen extends Path>(path: Screen, parameters?: ParametersOf<Screen>): void {
    open(path, parameters, withScreen);
  },

  /** Puts the screen in the place of the one in front. */
  replace<Screen extends Path>(path: Screen, parameters?: ParametersOf<Screen>): void {
    open(path, parameters, withFrontReplaced);
  },

  /** Closes the screen in front, whatever layers are open; from a tab it leads to the one visited before. */
  back(): void {
    newestRequest++;
    screenStack.show(withoutFront(screenStack.get().open), { animated: true });
  },

  /** Back to the newest screen with this path; where there is none, it takes the place of the one in front. */
  dismissTo<Screen extends Path>(path: Screen, parameters?: ParametersOf<Screen>): void {
    open(path, parameters, dismissedTo);
  },

  /** Changes parameters of the newest screen with this path without building it anew; undefined removes one. */
  setParameters<Screen extends Path>(path: Screen, parameters: ParametersOf<Screen>): void {
    const { tabs, screens } = screenStack.get().open;
    const index = screens.findLastIndex((each) => each.path === path);
    const found = screens[index];
    if (!found) return;
    const changed = readableParameters(path, { ...found.parameters, ...parameters });
    const next = screens.with(index, { ...found, parameters: changed });
    screenStack.show({ tabs, screens: next }, { animated: false });
  },

  selectTab(path: TabPath): void {
    navigation.push(path);
  },
};

let newestRequest = 0;

/** Loads the screen first. A later request drops one that still waits, so that a double tap opens one screen. */
async function open(
  path: Path,
  parameters: Readonly<Record<string, string | undefined>> = {},
  change: (now: OpenScreens, screen: OpenScreen) => OpenScreens,
) {
  const request = ++newestRequest;
  if (!isLoaded(path)) await loadScreen(path);
  if (request !== newestRequest) return;
  const now = screenStack.get().open;
  const next = isTabPath(path)
    ? withTab(now, path)
    : change(now, { key: crypto.randomUUID(), path, parameters: readableParameters(path, parameters) });
  screenStack.show(next, { animated: true });
}
