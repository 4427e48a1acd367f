import { useState } from 'react';
import { sshSessionManager } from '#session/sessions.ts';
import type { DockOverlayProps } from '#terminal/dock/dock-tools.tsx';
import { terminalColors } from '#terminal/terminal-colors.ts';
import { useResolvedTerminalTheme } from '#terminal/use-terminal-theme.ts';
import { ToolMenu } from '#tools/sheet/tool-menu.tsx';
import { confirmAction } from '#ui/alerts/confirm-action.ts';
import { AppPageSheet } from '#ui/controls/app-page-sheet.tsx';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { NavigationBar } from '#ui/controls/navigation-bar.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import type { DockerView } from './docker-item.ts';
import { DockerResources } from './docker-resources.tsx';
import { useDocker } from './use-docker.ts';

/** The containers of the server and all that belongs to them, over the terminal's own connection. */
export function DockerManagerModal({ visible, onClose, ...of }: DockOverlayProps) {
  return (
    <AppPageSheet
      visible={visible}
      accessibilityLabel="Docker"
      keyboardAware={false}
      frameStyle={terminalColors(useResolvedTerminalTheme())}
      onClose={onClose}
    >
      <DockerManagerView {...of} onClose={onClose} />
    </AppPageSheet>
  );
}

/** Lives while the sheet can be seen. */
function DockerManagerView({ session, interactions, onClose }: Omit<DockOverlayProps, 'visible'>) {
  const { t } = useTranslation('tools');
  const [view, setView] = useState<DockerView>('containers');
  const sessionId = session.canWrite ? session.sessionId : null;
  const docker = useDocker(sessionId);
  const { isBusy, run } = docker;
  return (
    <>
      <NavigationBar
        variant="sheet"
        title="Docker"
        onBack={onClose}
        action={view === 'images' && docker.overview?.status.available && pruneMenu()}
      />
      {sessionId ? (
        <DockerResources
          docker={docker}
          sessionId={sessionId}
          view={view}
          onChangeView={setView}
          onRunCommand={(command) => interactions.runCommand(sessionId, command)}
        />
      ) : (
        <EmptyState
          title={t('docker.disconnectedTitle')}
          description={t('docker.disconnectedDescription')}
          actionLabel={t('docker.backToTerminal')}
          onAction={onClose}
        />
      )}
    </>
  );

  function pruneMenu() {
    const prune = (all: boolean) => run((id) => sshSessionManager.dockerPruneImages(id, all));
    return (
      <ToolMenu
        accessibilityLabel={t('docker.actions.more')}
        busy={isBusy}
        actions={[
          {
            id: 'dangling',
            title: t('docker.actions.pruneDangling'),
            onPress: () => void prune(false),
          },
          {
            id: 'unused',
            title: t('docker.actions.pruneUnused'),
            destructive: true,
            onPress: async () => {
              const isConfirmed = await confirmAction({
                title: t('docker.confirmations.pruneUnusedTitle'),
                message: t('docker.confirmations.pruneUnusedDescription'),
                confirmLabel: t('docker.actions.pruneUnused'),
              });
              if (isConfirmed) await prune(true);
            },
          },
        ]}
      />
    );
  }
}
