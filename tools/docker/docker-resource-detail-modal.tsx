import { useState } from 'react';
import { stateLabel } from '#tools/panel/state-label.ts';
import { FactList } from '#tools/sheet/fact-list.tsx';
import { StatusLine } from '#tools/sheet/status-line.tsx';
import { ToolMenu } from '#tools/sheet/tool-menu.tsx';
import { ToolSheet } from '#tools/sheet/tool-sheet.tsx';
import { GroupedSection } from '#ui/controls/card.tsx';
import { Kept, type SheetPresence } from '#ui/controls/kept.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { dockerActions } from './docker-actions.ts';
import { dockerFacts } from './docker-facts.ts';
import { DockerInspectModal } from './docker-inspect-modal.tsx';
import { type DockerItem, resourceOf, stateOf, titleOf } from './docker-item.ts';
import { RemovalSheet } from './removal-sheet.tsx';
import { dockerTone, ResourceRow } from './resource-row.tsx';
import { dockerStatusText } from './status-text.ts';
import type { Docker } from './use-docker.ts';

/** Of a service. The list of containers has all, and draws only those near the window. */
const mostContainers = 200;

interface DockerResourceDetailModalProps extends SheetPresence {
  item: DockerItem;
  docker: Docker;
  sessionId: string;
  /** Shows another one in its place. */
  onOpen: (item: DockerItem) => void;
  onClose: () => void;
  onRunCommand: (command: string) => void;
}

/** One thing of the server's Docker, and what can be done with it. */
export function DockerResourceDetailModal({
  visible,
  item,
  docker,
  sessionId,
  onOpen,
  onClose,
  onClosed,
  onRunCommand,
}: DockerResourceDetailModalProps) {
  const { t } = useTranslation('tools');
  const [layer, setLayer] = useState<'inspect' | 'remove' | null>(null);
  const resource = resourceOf(item);
  const state = stateOf(item);
  const actions = dockerActions(item, {
    run: docker.run,
    runCommand: onRunCommand,
    inspect: () => setLayer('inspect'),
    remove: () => setLayer('remove'),
  });
  return (
    <ToolSheet
      visible={visible}
      title={titleOf(item)}
      subtitle={subtitle()}
      action={
        <ToolMenu accessibilityLabel={t('docker.actions.more')} busy={docker.isBusy} actions={actions} />
      }
      onClose={onClose}
      onClosed={onClosed}
    >
      {state && <StatusLine tone={dockerTone(state)}>{stateLabel(state)}</StatusLine>}
      <FactList facts={dockerFacts(item)} />
      {item.kind === 'service' && (
        <GroupedSection>
          {item.service.containers.slice(0, mostContainers).map((container) => {
            const own: DockerItem = { kind: 'container', container };
            return (
              <ResourceRow
                key={container.id}
                item={own}
                disabled={docker.isBusy}
                onPress={() => onOpen(own)}
              />
            );
          })}
        </GroupedSection>
      )}
      <Kept value={visible && layer === 'inspect' ? resource : null}>
        {(inspected, presence) => (
          <DockerInspectModal
            {...presence}
            resource={inspected}
            sessionId={sessionId}
            onClose={() => setLayer(null)}
          />
        )}
      </Kept>
      <Kept value={visible && layer === 'remove' ? resource : null}>
        {(removed, presence) => (
          <RemovalSheet {...presence} resource={removed} docker={docker} onClose={() => setLayer(null)} />
        )}
      </Kept>
    </ToolSheet>
  );

  function subtitle(): string {
    switch (item.kind) {
      case 'project':
        return t('docker.composeProject');
      case 'service':
        return `${item.project.name} · ${t('docker.composeService')}`;
      case 'container':
        return `${t('docker.views.containers')} · ${dockerStatusText(item.container.status) || stateLabel(item.container.state)}`;
      default:
        return t(`docker.views.${item.kind}s`);
    }
  }
}
