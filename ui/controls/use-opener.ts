import { useInsertionEffect, useRef } from 'react';

/**
 * Where the focus was before a layer opened, for its end. Asked before the layer's own fields can take the focus. True
 * when that element has gone.
 */
export function useOpener(visible: boolean): () => HTMLElement | true {
  const opener = useRef<Element | null>(null);
  useInsertionEffect(() => {
    if (visible) opener.current = document.activeElement;
  }, [visible]);
  return () => (opener.current instanceof HTMLElement && opener.current.isConnected ? opener.current : true);
}
