import { useEffect, useEffectEvent, useInsertionEffect, useRef } from 'react';
import { returnFocus } from './return-focus.ts';

/**
 * Gives the focus back to where it was before as soon as a layer begins to close: what is typed next belongs there.
 * The result does so again once the layer has gone, if the focus isn't at work elsewhere. True: nothing is left of that
 * place, so Base UI may look for another. Who was nowhere before stays there: it would take the page's first button.
 */
export function useOpener(visible: boolean): () => boolean {
  const opener = useRef<Opener | null>(null);
  useInsertionEffect(() => {
    if (visible) opener.current = rememberOpener();
  }, [visible]);
  const giveBack = () => {
    if (isFocusElsewhere() || opener.current?.element === document.body) return false;
    const place = opener.current?.find();
    if (place) returnFocus(place);
    return !place;
  };
  const giveBackAtOnce = useEffectEvent(giveBack);
  useEffect(() => {
    // By then the layer is marked as closed.
    if (!visible) queueMicrotask(giveBackAtOnce);
  }, [visible]);
  return giveBack;
}

interface Opener {
  element: Element | null;
  /** What stands in its place once it has gone: a file that got another name has another row. */
  find(): HTMLElement | undefined;
}

function rememberOpener(): Opener {
  const element = document.activeElement;
  const surroundings = element?.closest('section, [role=dialog]');
  const buttons = (): HTMLElement[] => [...(surroundings?.querySelectorAll('button') ?? [])];
  const position = buttons().indexOf(element as HTMLElement);
  return {
    element,
    find: () => (element instanceof HTMLElement && element.isConnected ? element : buttons()[position]),
  };
}

/** A closing layer may still hold the focus: Base UI marks it, and the side panel is inert. */
function isFocusElsewhere(): boolean {
  const focused = document.activeElement;
  return focused !== null && focused !== document.body && !focused.closest('[data-closed], [inert]');
}
