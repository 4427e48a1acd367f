import { useSyncExternalStore } from 'react';
import type { TerminalInteractionState } from './terminal-interaction-state.ts';
import type { TerminalInteractions } from './terminal-interactions.ts';

export const useInteractionState = ({ listen, get }: TerminalInteractions): TerminalInteractionState =>
  useSyncExternalStore(listen, get);
