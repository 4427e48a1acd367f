import { createContext, type EffectCallback, use, useEffect, useEffectEvent, useState } from 'react';
import { nextToClose, registerLayer } from './browser-history.ts';
import type { ScreenParameters } from './open-screens.ts';
import type { ParametersOf, Path } from './paths.ts';

/** Whether nothing covers the screen, or the tab, that it surrounds. */
export const FocusContext = createContext(true);
export const ParametersContext = createContext<ScreenParameters>({});
/** The path of the screen; empty for the tabs. */
export const PathContext = createContext<Path | ''>('');

/** The parameters of the screen that asks: `useParameters<'/terminal'>()`. */
export const useParameters = <Screen extends Path>() => use(ParametersContext) as ParametersOf<Screen>;

/** The same for what shows the same, also in another page. */
export const useScreenName = (): string => `${use(PathContext)} ${JSON.stringify(use(ParametersContext))} `;

/** False while another screen or tab covers this one. An open layer doesn't count. */
export const useIsFocused = (): boolean => use(FocusContext);

/** Runs when the screen comes to the front, its cleanup when it is covered or closed. */
export function useFocusEffect(effect: EffectCallback): void {
  const isFocused = useIsFocused();
  const run = useEffectEvent(effect);
  useEffect(() => (isFocused ? run() : undefined), [isFocused]);
}

/**
 * While open, back (button, gesture or key) closes the layer instead of its screen. Returns whether no other layer lies
 * above it.
 */
export function useBackCloses(open: boolean, close: () => void): () => boolean {
  const onBack = useEffectEvent(close);
  const isCovered = !useIsFocused();
  const [layer] = useState(() => ({ isCovered, close: () => {} }));
  useEffect(() => {
    layer.isCovered = isCovered;
  }, [isCovered, layer]);
  useEffect(() => {
    layer.close = () => onBack();
    return open ? registerLayer(layer) : undefined;
  }, [open, layer]);
  return () => nextToClose() === layer;
}
