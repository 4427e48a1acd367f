import { useMemo, useRef, useState } from 'react';
import type { DockerStatus } from '#contract/ssh/docker.ts';
import { i18n } from '#core/localization/i18n.ts';
import { RefreshButton } from '#tools/panel/dock-button.tsx';
import { CompactSegmentedControl } from '#ui/controls/compact-segmented-control.tsx';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { Kept } from '#ui/controls/kept.tsx';
import { PageLoadingState } from '#ui/controls/page-loading-state.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { SectionList } from '#ui/section-list/section-list.tsx';
import { DockerIcon } from './docker-icon.tsx';
import { type DockerView, dockerItemKey, dockerSections, findDockerItem } from './docker-item.ts';
import { DockerResourceDetailModal } from './docker-resource-detail-modal.tsx';
import styles from './docker-resources.module.css';
import { ResourceRow } from './resource-row.tsx';
import type { Docker } from './use-docker.ts';

interface DockerResourcesProps {
  docker: Docker;
  sessionId: string;
  view: DockerView;
  onChangeView: (view: DockerView) => void;
  onRunCommand: (command: string) => void;
}

const views = ['containers', 'images', 'volumes', 'networks'] as const;

export function DockerResources({
  docker,
  sessionId,
  view,
  onChangeView,
  onRunCommand,
}: DockerResourcesProps) {
  const { t } = useTranslation('tools');
  const { overview, error, isLoading, refresh, isBusy } = docker;
  const scroller = useRef<HTMLDivElement>(null);
  const [openedKey, setOpenedKey] = useState<string | null>(null);
  // Found anew in every answer: it changes with them, and closes when it has gone.
  const opened = useMemo(
    () => (overview && openedKey ? findDockerItem(overview, openedKey) : null),
    [overview, openedKey],
  );
  const sections = useMemo(() => (overview ? dockerSections(overview, view) : []), [overview, view]);
  const status = overview?.status;

  if (!status && !error) return <PageLoadingState label={t('docker.loading')} />;
  if (!status?.available) {
    return (
      <EmptyState
        title={t('docker.unavailable')}
        description={error ?? (status ? obstacleOf(status) : '')}
        actionLabel={isLoading ? t('docker.loading') : t('docker.detectAgain')}
        onAction={() => void refresh()}
      />
    );
  }
  return (
    <>
      <div className={styles.top}>
        <div className={styles.status}>
          <DockerIcon size={20} className={styles.logo} />
          <Text
            lines={2}
            className={error ? styles.failure : styles.version}
            role={error ? 'alert' : undefined}
          >
            {error ?? versionsOf(status)}
          </Text>
          <RefreshButton
            accessibilityLabel={t('docker.actions.refresh')}
            busy={isLoading}
            onPress={() => void refresh()}
          />
        </div>
        <CompactSegmentedControl
          accessibilityLabel="Docker"
          fullWidth
          value={view}
          options={views.map((value) => ({ value, label: t(`docker.views.${value}`) }))}
          onChange={(next) => {
            onChangeView(next);
            scroller.current?.scrollTo({ top: 0 });
          }}
        />
      </div>
      <PageScroll
        ref={scroller}
        className={styles.list}
        contentContainerStyle={{ maxWidth: 920, paddingInline: 16, paddingTop: 12 }}
      >
        <SectionList sections={sections} keyOf={dockerItemKey}>
          {(item) => (
            <ResourceRow item={item} disabled={isBusy} onPress={() => setOpenedKey(dockerItemKey(item))} />
          )}
        </SectionList>
      </PageScroll>
      <Kept value={opened}>
        {(item, presence) => (
          <DockerResourceDetailModal
            {...presence}
            item={item}
            docker={docker}
            sessionId={sessionId}
            onOpen={(other) => setOpenedKey(dockerItemKey(other))}
            onClose={() => setOpenedKey(null)}
            onRunCommand={onRunCommand}
          />
        )}
      </Kept>
    </>
  );
}

const versionsOf = ({ dockerVersion, composeVersion }: DockerStatus): string =>
  [
    `Docker ${dockerVersion || i18n.t('tools:docker.connected')}`,
    composeVersion && `Compose ${composeVersion}`,
  ]
    .filter(Boolean)
    .join(' · ');

/** Docker's own words say what else may be wrong. */
function obstacleOf({ errorCode, message }: DockerStatus): string {
  if (errorCode === 'not_installed') return i18n.t('tools:docker.notInstalled');
  if (errorCode === 'permission_denied')
    return [i18n.t('tools:docker.permissionDenied'), i18n.t('tools:docker.newPermission')].join('\n');
  return [i18n.t('tools:docker.daemonUnavailable'), message].filter(Boolean).join('\n');
}
