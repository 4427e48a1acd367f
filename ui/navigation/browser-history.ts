import type { Unlisten } from '#contract/listen.ts';
import { userLooksUp } from '#ui/controls/steady-input.ts';
import { type OpenScreens, openCount, openIn, reopened, withoutFront } from './open-screens.ts';
import { loadScreen } from './routes.ts';
import { screenStack } from './screen-stack-state.ts';

// The browser's back leads through the visited tabs, the open screens and the open layers, one history entry each.
// Entries are only counted: each holds what was open in it, for a reload. The address never changes, so no
// link from outside can open a screen.

interface HistoryEntry {
  position: number;
  open: OpenScreens;
}

export interface Layer {
  /** Another screen lies over the one it belongs to: back closes that one first. */
  isCovered: boolean;
  close: () => void;
}

/** Newest last. */
const layers: Layer[] = [];

/** Where the browser was when it last told; the first entry has position 1. */
let position = 1;

/**
 * Browsers jump over entries that were added without a tap or key since the last back: the next back would leave the
 * app. So new entries wait for one.
 */
let mayAddEntries = false;

/** Shows what was open before a reload, else the first tab. */
export async function startBrowserHistory(): Promise<void> {
  history.scrollRestoration = 'manual';
  position = Math.max(1, Math.min(currentEntry()?.position ?? 1, highestPosition()));
  const open = openInEntry();
  await Promise.all([...open.tabs, ...open.screens.map(({ path }) => path)].map(loadScreen));
  screenStack.show(open, { animated: false });

  addEventListener('popstate', followBrowser);
  for (const event of ['pointerup', 'keydown']) addEventListener(event, allowEntries, { capture: true });
  screenStack.listen(align);
  align();
}

/** Back closes the layer before anything below it, until it is unregistered. */
export function registerLayer(layer: Layer): Unlisten {
  layers.push(layer);
  untilPainted();
  align();
  return () => {
    layers.splice(layers.indexOf(layer), 1);
    align();
  };
}

/** What back closes next, unless that is a screen. */
export const nextToClose = (): Layer | undefined => layers.findLast(({ isCovered }) => !isCovered);

const currentEntry = () => history.state as HistoryEntry | null;

const openInEntry = () => openIn(currentEntry()?.open);

/**
 * After a reload that met the adding of an entry, its state can lie in an earlier one: who believed its position would
 * leave the app with a step back that still had something to close.
 */
function highestPosition(): number {
  const index = window.navigation?.currentEntry?.index ?? -1;
  // Negative: the browser doesn't know either.
  return index < 0 ? Number.POSITIVE_INFINITY : index + 1;
}

function followBrowser(event: PopStateEvent) {
  // An entry without a state is a new one: somebody has typed a "#" into the address.
  const now = currentEntry()?.position ?? position + 1;
  let steps = position - now;
  position = now;
  if (steps > 0 && isReturning) {
    // One of them is ours, whichever came first; only what the user adds closes something.
    isReturning = false;
    steps--;
  }
  const animated = !event.hasUAVisualTransition;
  if (steps > 0) {
    mayAddEntries = false;
    userLooksUp();
    if (!isUnseen) goBack(steps, animated);
  }
  if (steps < 0) {
    const open = reopened(screenStack.get().open, openInEntry());
    screenStack.show(open, { animated });
  }
  align();
}

function goBack(steps: number, animated: boolean) {
  const closing = layers
    .filter(({ isCovered }) => !isCovered)
    .slice(-steps)
    .reverse();
  for (const layer of closing) layer.close();
  let { open } = screenStack.get();
  for (let step = closing.length; step < steps; step++) open = withoutFront(open);
  screenStack.show(open, { animated });
}

function allowEntries() {
  if (mayAddEntries) return;
  mayAddEntries = true;
  align();
}

let alignment: ReturnType<typeof setTimeout> | undefined;

/**
 * The browser goes back one entry on our behalf, and may take its time. Until it has arrived nothing is added, and there
 * is no giving up: an arrival that nobody expected any more would close what has been opened meanwhile. If a browser
 * never sets out, the user's next back counts as ours, which closes too little rather than too much.
 */
let isReturning = false;

/**
 * What has opened is not on the screen yet. A back that arrives now was meant for what lay there before: it must not
 * answer a question that nobody has read.
 */
let isUnseen = false;

function untilPainted() {
  if (isUnseen) return;
  isUnseen = true;
  // The first frame may have begun before the layer was drawn.
  requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(() => (isUnseen = false))));
}

/** When the browser has lost an entry, `history.back()` would leave the app. The newer call only leads to ours. */
function goBackOurselves() {
  isReturning = true;
  if (!window.navigation) {
    history.back();
    return;
  }
  const { committed, finished } = navigation.back();
  finished?.catch(() => {});
  committed?.catch((error: DOMException) => {
    if (error.name !== 'InvalidStateError') return;
    isReturning = false;
    // The browser was busy with something else: the next change tries again, and until then a back closes what it should.
    if (navigation.canGoBack) return;
    position = 1;
    align();
  });
}

/** Soon makes the history as long as what is open. A layer that closes while a screen opens leaves its entry to it. */
function align() {
  clearTimeout(alignment);
  alignment = setTimeout(() => {
    if (isReturning) return;
    const { open } = screenStack.get();
    const wanted = openCount(open) + layers.length;
    if (wanted < position) {
      goBackOurselves();
      return;
    }
    const entry = (): HistoryEntry => ({ ...currentEntry(), position, open });
    // An entry that gets a next one keeps what was open in it, for whoever goes back there after a reload.
    if (!mayAddEntries || position === wanted) history.replaceState(entry(), '');
    while (mayAddEntries && position < wanted) {
      position++;
      untilPainted();
      history.pushState(entry(), '');
    }
  });
}
