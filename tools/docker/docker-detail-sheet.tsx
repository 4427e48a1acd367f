import { Ellipsis } from 'lucide-react';
import { useState } from 'react';
import { FactList } from '#tools/sheet/fact-list.tsx';
import { StatusLine } from '#tools/sheet/status-line.tsx';
import { ToolSheet } from '#tools/sheet/tool-sheet.tsx';
import { useKept } from '#tools/sheet/use-kept.ts';
import { GroupedSection } from '#ui/controls/card.tsx';
import { NativeActionMenu } from '#ui/controls/native-action-menu.tsx';
import { NavigationSheetIconAction } from '#ui/controls/navigation-action.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { dockerActions } from './docker-actions.ts';
import { dockerFacts } from './docker-facts.ts';
import { type DockerItem, resourceOf, stateOf, titleOf } from './docker-item.ts';
import { DockerRow, dockerTone } from './docker-row.tsx';
import { InspectSheet } from './inspect-sheet.tsx';
import { RemovalSheet } from './removal-sheet.tsx';
import type { Docker } from './use-docker.ts';

interface DockerDetailSheetProps {
  /** Null: the sheet is closed. */
  item: DockerItem | null;
  docker: Docker;
  sessionId: string;
  /** Shows another one in its place. */
  onOpen: (item: DockerItem) => void;
  onClose: () => void;
  onRunCommand: (command: string) => void;
}

/** One thing of the server's Docker, and what can be done with it. */
export function DockerDetailSheet({ item, ...rest }: DockerDetailSheetProps) {
  const [kept, forget] = useKept(item);
  return kept && <OpenItem {...rest} visible={item !== null} item={kept} onClosed={forget} />;
}

interface OpenItemProps extends DockerDetailSheetProps {
  visible: boolean;
  item: DockerItem;
  onClosed: () => void;
}

function OpenItem({
  visible,
  item,
  docker,
  sessionId,
  onOpen,
  onClose,
  onClosed,
  onRunCommand,
}: OpenItemProps) {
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
        <NativeActionMenu disabled={docker.isBusy} actions={actions}>
          <NavigationSheetIconAction accessibilityLabel={t('docker.actions.more')} loading={docker.isBusy}>
            <Ellipsis size={24} />
          </NavigationSheetIconAction>
        </NativeActionMenu>
      }
      onClose={onClose}
      onClosed={onClosed}
    >
      {state && <StatusLine tone={dockerTone(state)}>{state}</StatusLine>}
      <FactList facts={dockerFacts(item)} />
      {item.kind === 'service' && (
        <GroupedSection>
          {item.service.containers.map((container) => {
            const own: DockerItem = { kind: 'container', container };
            return (
              <DockerRow key={container.id} item={own} disabled={docker.isBusy} onPress={() => onOpen(own)} />
            );
          })}
        </GroupedSection>
      )}
      <InspectSheet
        resource={visible && layer === 'inspect' ? resource : null}
        sessionId={sessionId}
        onClose={() => setLayer(null)}
      />
      <RemovalSheet
        resource={visible && layer === 'remove' ? resource : null}
        docker={docker}
        onClose={() => setLayer(null)}
      />
    </ToolSheet>
  );

  function subtitle(): string {
    switch (item.kind) {
      case 'project':
        return t('docker.composeProject');
      case 'service':
        return `${item.project.name} · ${t('docker.composeService')}`;
      case 'container':
        return `${t('docker.views.containers')} · ${item.container.status || item.container.state}`;
      default:
        return t(`docker.views.${item.kind}s`);
    }
  }
}
