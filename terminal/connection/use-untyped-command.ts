import { useEffect, useRef } from 'react';
import { i18n } from '#core/localization/i18n.ts';
import type { ManagedSSHSession } from '#session/managed-session.ts';
import { toast } from '#ui/controls/toast.tsx';

/**
 * Says that a terminal couldn't run what it was opened for, and takes no key from the program that is open there. Whoever
 * comes back to it has heard that already.
 */
export function useUntypedCommand(shown: ManagedSSHSession | null): void {
  const seenBefore = useRef<string | null>(null);
  const { id = null, untypedCommand: command = null } = shown ?? {};
  useEffect(() => {
    if (command && seenBefore.current === id)
      toast.message(i18n.t('terminal:connection.commandLeft', { command }), {
        description: i18n.t('terminal:connection.commandLeftMessage'),
        duration: 5000,
      });
    seenBefore.current = command ? null : id;
  }, [id, command]);
}
