import type { ComponentType } from 'react';
import type { Path } from './paths.ts';

export interface Route {
  load: () => Promise<{ default: ComponentType }>;
  /** How the screen comes and goes; it slides unless told otherwise. */
  transition?: Transition;
  /** False: a swipe from the left edge doesn't close it. */
  swipeBack?: false;
}

export type Transition = 'slide' | 'fade' | 'none';

let routes: Readonly<Record<Path, Route>>;
let hostAnswers: () => Promise<unknown>;
const screens = new Map<Path, ComponentType>();

/** Called once, before the first screen. `answers` waits for the host, from which the screens come. */
export function installRoutes(table: typeof routes, answers: typeof hostAnswers = async () => {}): void {
  routes = table;
  hostAnswers = answers;
}

export const routeOf = (path: Path): Route => routes[path];

export const isLoaded = (path: Path): boolean => screens.has(path);

/** Screens load before they open, so that none comes in empty. One that can't be loaded says so when it opens. */
export async function loadScreen(path: Path): Promise<void> {
  if (screens.has(path)) return;
  const load = async () => screens.set(path, (await routes[path].load()).default);
  try {
    await load().catch(() => hostAnswers().then(load, load));
  } catch (error) {
    console.error(`[navigation] failed to load ${path}`, error);
  }
}

export function loadedScreen(path: Path): ComponentType {
  const screen = screens.get(path);
  if (!screen) throw new Error(`The screen ${path} is not loaded.`);
  return screen;
}

/** The app comes from this machine, so all of it can be fetched as soon as there is nothing else to do. */
export async function loadRemainingScreens(): Promise<void> {
  for (const path of Object.keys(routes) as Path[]) await loadScreen(path);
}
