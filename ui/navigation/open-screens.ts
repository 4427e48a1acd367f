import { isTabPath, type Path, screenParameters, type TabPath } from './paths.ts';

export type ScreenParameters = Readonly<Record<string, string>>;

export interface OpenScreen {
  key: string;
  path: Path;
  parameters: ScreenParameters;
}

/** Everything that back leads through: the tabs in the order of their last visit, and the screens above them. */
export interface OpenScreens {
  /** Never empty; the last one shows. */
  readonly tabs: readonly TabPath[];
  readonly screens: readonly OpenScreen[];
}

export const onlyHosts: OpenScreens = { tabs: ['/'], screens: [] };

/** Browsers keep no more entries. */
const mostScreens = 50;

/** What the browser has kept. Where another version has left it, or another program that had our address, it may be anything. */
export function openIn(kept: OpenScreens | undefined): OpenScreens {
  try {
    const { tabs, screens } = kept ?? onlyHosts;
    const readable = screens.slice(0, mostScreens).map(({ key, path, parameters }) => ({
      key,
      path,
      parameters: readableParameters(path, parameters),
    }));
    return tabs.length && tabs.every(isTabPath) ? { tabs, screens: readable } : onlyHosts;
  } catch {
    return onlyHosts;
  }
}

export const openCount = ({ tabs, screens }: OpenScreens) => tabs.length + screens.length;

/** A tab counts once, at its latest visit. */
export function withTab({ tabs }: OpenScreens, tab: TabPath): OpenScreens {
  return { tabs: [...tabs.filter((visited) => visited !== tab), tab], screens: [] };
}

export function withScreen({ tabs, screens }: OpenScreens, screen: OpenScreen): OpenScreens {
  return { tabs, screens: [...screens, screen] };
}

export function withFrontReplaced({ tabs, screens }: OpenScreens, screen: OpenScreen): OpenScreens {
  return { tabs, screens: [...screens.slice(0, -1), screen] };
}

/** The newest screen with the path comes to the front, with the new parameters; else the screen replaces the front. */
export function dismissedTo(open: OpenScreens, screen: OpenScreen): OpenScreens {
  const index = open.screens.findLastIndex(({ path }) => path === screen.path);
  const found = open.screens[index];
  if (!found) return withFrontReplaced(open, screen);
  const parameters = { ...found.parameters, ...screen.parameters };
  return { tabs: open.tabs, screens: [...open.screens.slice(0, index), { ...found, parameters }] };
}

/** What one step back leaves; unchanged when there is nothing to go back to. */
export function withoutFront({ tabs, screens }: OpenScreens): OpenScreens {
  if (screens.length > 0) return { tabs, screens: screens.slice(0, -1) };
  return tabs.length > 1 ? { tabs: tabs.slice(0, -1), screens } : { tabs, screens };
}

/** The browser's forward: what was open there, if it still builds on what is open now. */
export function reopened(now: OpenScreens, earlier: OpenScreens): OpenScreens {
  const continues =
    now.tabs.every((tab, index) => tab === earlier.tabs[index]) &&
    now.screens.every(({ key }, index) => key === earlier.screens[index]?.key);
  if (!continues) return now;
  return { tabs: earlier.tabs, screens: [...now.screens, ...earlier.screens.slice(now.screens.length)] };
}

/** Leaves out what is undefined and what the screen doesn't read. */
export function readableParameters(
  path: Path,
  parameters: Readonly<Record<string, string | undefined>>,
): ScreenParameters {
  const readable: Record<string, string> = {};
  for (const name of screenParameters[path]) {
    const value = parameters[name];
    if (value !== undefined) readable[name] = value;
  }
  return readable;
}
