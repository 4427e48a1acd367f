import { useEffect, useRef } from 'react';
import { i18n } from '#core/localization/i18n.ts';
import type { ManagedSSHSession } from '#session/managed-session.ts';
import { showMessage } from '#ui/alerts/show-message.ts';

/** Says that a terminal couldn't run what it was opened for. Whoever comes back to it has heard that already. */
export function useUntypedCommand(shown: ManagedSSHSession | null): void {
  const seenBefore = useRef<string | null>(null);
  const { id = null, untypedCommand: command = null } = shown ?? {};
  useEffect(() => {
    if (command && seenBefore.current === id)
      void showMessage(
        i18n.t('terminal:connection.commandLeft'),
        i18n.t('terminal:connection.commandLeftMessage', { command }),
      );
    seenBefore.current = command ? null : id;
  }, [id, command]);
}
