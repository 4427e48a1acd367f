import { useEffect } from 'react';
import { selectActiveTerminalSession } from '#terminal/select-active-terminal-session.ts';
import { PageLoadingState } from '#ui/controls/page-loading-state.tsx';
import { Screen } from '#ui/controls/screen.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { useManagedSSHSessions } from '#ui/sessions/use-managed-sessions.ts';

/** Where a link to the app's terminal arrives; it leads on at once. */
export default function ActiveTerminalScreen() {
  const { t } = useTranslation('navigation');
  const session = selectActiveTerminalSession(useManagedSSHSessions());

  useEffect(() => {
    if (session) navigation.dismissTo('/terminal', { sessionId: session.id, hostId: session.hostId });
    else navigation.dismissTo('/sessions');
  }, [session]);

  return (
    <Screen>
      <PageLoadingState label={t('routes.activeTerminal')} />
    </Screen>
  );
}
