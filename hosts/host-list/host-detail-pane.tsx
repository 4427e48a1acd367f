import { Ellipsis, FolderOpen, Layers, Pencil, SquareTerminal } from 'lucide-react';
import type { ManagedSSHSession } from '#session/managed-session.ts';
import { isOpen } from '#session/managed-session.ts';
import { Button } from '#ui/controls/button.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { DetailActions, DetailFact, DetailFacts, DetailPane } from './detail-pane.tsx';
import { editHost } from './host-action-sheet.tsx';
import styles from './host-detail-pane.module.css';
import type { HostListItem } from './host-list-model.ts';
import { openOrResume, openSFTP, openTmux } from './host-session-actions.ts';
import { type HostTarget, offersTmux, protocolLabel, targetTerminalProtocol } from './host-target.ts';
import { terminalSessionsOf } from './terminal-sessions.ts';

interface HostDetailPaneProps {
  item: HostListItem;
  sessions: readonly ManagedSSHSession[];
  onMore: (target: HostTarget) => void;
}

/** The chosen host beside the list. */
export function HostDetailPane({ item, sessions, onMore }: HostDetailPaneProps) {
  const { t } = useTranslation('hosts');
  const { t: common } = useTranslation('common');
  const { target, connectionLabel } = item;
  const { host } = target;
  const protocol = protocolLabel(host.protocol);
  const activeCount = terminalSessionsOf(target, sessions).filter(isOpen).length;
  const isSSH = host.protocol === 'ssh';

  return (
    <DetailPane name={host.name} logo={host.logo} connection={connectionLabel}>
      {host.remark && (
        <Text as="p" className={styles.remark}>
          {host.remark}
        </Text>
      )}
      <DetailActions>
        {targetTerminalProtocol(target) && (
          <Button
            icon={SquareTerminal}
            label={
              activeCount > 0
                ? `${t('actions.resume')} (${activeCount})`
                : t('actions.openSession', { protocol })
            }
            onClick={() => openOrResume(target)}
          />
        )}
        {isSSH && (
          <Button
            variant="secondary"
            icon={FolderOpen}
            label={t('actions.openSftp')}
            onClick={() => openSFTP(target)}
          />
        )}
        {offersTmux(target) && (
          <Button
            variant="secondary"
            icon={Layers}
            label={t('actions.openTmux')}
            onClick={() => openTmux(target)}
          />
        )}
      </DetailActions>
      <DetailFacts>
        <DetailFact label={t('details.source')}>
          {target.kind === 'local' ? t('source.local') : target.bastion.label}
        </DetailFact>
        <DetailFact label={t('details.protocol')}>{protocol}</DetailFact>
        <DetailFact label={t('details.activeTerminals')} isLive={activeCount > 0}>
          {common('counts.session', { count: activeCount })}
        </DetailFact>
        {host.detectedOS && <DetailFact label={t('details.os')}>{host.detectedOS}</DetailFact>}
      </DetailFacts>
      <div className={styles.management}>
        {target.kind === 'local' && (
          <Button variant="ghost" icon={Pencil} label={t('actions.edit')} onClick={() => editHost(host)} />
        )}
        <Button
          variant="ghost"
          icon={Ellipsis}
          label={t('actions.more')}
          aria-haspopup="dialog"
          onClick={() => onMore(target)}
        />
      </div>
    </DetailPane>
  );
}
