import { useInsertionEffect, useRef } from 'react';

/**
 * Where the focus goes when a layer has closed: to where it was before. Asked before the layer's own fields can take it.
 * True when that element has gone; false when the focus is already at work elsewhere.
 */
export function useOpener(visible: boolean): () => HTMLElement | boolean {
  const opener = useRef<Element | null>(null);
  useInsertionEffect(() => {
    if (visible) opener.current = document.activeElement;
  }, [visible]);
  return () => {
    if (isFocusElsewhere()) return false;
    return opener.current instanceof HTMLElement && opener.current.isConnected ? opener.current : true;
  };
}

/** A closing layer may still hold the focus: Base UI marks it, and the side panel is inert. */
function isFocusElsewhere(): boolean {
  const focused = document.activeElement;
  return focused !== null && focused !== document.body && !focused.closest('[data-closed], [inert]');
}
