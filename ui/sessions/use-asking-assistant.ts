import { useSyncExternalStore } from 'react';
import { askingAssistants, assistantHostKey } from '#core/asking-assistants.ts';
import { i18n } from '#core/localization/i18n.ts';

/**
 * Whether an assistant waits for the user: that of the console, that of a terminal by the id of its connection, or that of
 * any terminal.
 */
export function useAskingAssistant(
  place: 'console' | 'terminals' | { nativeSessionId: string | null },
): boolean {
  const asksForKey = useSyncExternalStore(assistantHostKey.listen, assistantHostKey.get) !== null;
  const isAsking = useSyncExternalStore(askingAssistants.listen, () =>
    askingAssistants.get().some(({ scopeKind, terminalSessionId }) => {
      if (typeof place === 'string') return (scopeKind === 'global') === (place === 'console');
      return terminalSessionId !== undefined && terminalSessionId === place.nativeSessionId;
    }),
  );
  return isAsking || (asksForKey && place === 'console');
}

/** The name of a button that leads to what waits for the user. */
export const nameWithNotice = (name: string, isAsking: boolean): string =>
  isAsking ? `${name}, ${i18n.t('ai:chat.waitsForYou')}` : name;
