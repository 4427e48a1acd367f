import { useEffect, useEffectEvent, useInsertionEffect, useRef } from 'react';
import { returnFocus } from './return-focus.ts';

/**
 * Gives the focus back to where it was before as soon as a layer begins to close: what is typed next belongs there.
 * Returns where it goes once the layer has gone: true when that element has gone too, false when the focus is already
 * at work elsewhere, or was nowhere before: Base UI would take the page for the way to its first button.
 */
export function useOpener(visible: boolean): () => HTMLElement | boolean {
  const opener = useRef<Element | null>(null);
  useInsertionEffect(() => {
    if (visible) opener.current = document.activeElement;
  }, [visible]);
  const findOpener = () => {
    if (isFocusElsewhere() || opener.current === document.body) return false;
    return opener.current instanceof HTMLElement && opener.current.isConnected ? opener.current : true;
  };
  const giveBack = useEffectEvent(() => {
    const element = findOpener();
    if (typeof element !== 'boolean') returnFocus(element);
  });
  useEffect(() => {
    // By then the layer is marked as closed.
    if (!visible) queueMicrotask(giveBack);
  }, [visible]);
  return findOpener;
}

/** A closing layer may still hold the focus: Base UI marks it, and the side panel is inert. */
function isFocusElsewhere(): boolean {
  const focused = document.activeElement;
  return focused !== null && focused !== document.body && !focused.closest('[data-closed], [inert]');
}
