import { Ellipsis, FolderOpen, Layers, Pencil, SquareTerminal } from 'lucide-react';
import type { ReactNode } from 'react';
import { HostLogo } from '#hosts/logos/host-logo.tsx';
import type { ManagedSSHSession } from '#session/managed-session.ts';
import { Button } from '#ui/controls/button.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { editHost } from './host-action-sheet.tsx';
import styles from './host-detail-pane.module.css';
import type { HostListItem } from './host-list-model.ts';
import { openOrResume, openSFTP, openTmux } from './host-session-actions.ts';
import { type HostTarget, protocolLabel, targetTerminalProtocol } from './host-target.ts';
import { isActive, terminalSessionsOf } from './terminal-sessions.ts';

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
  const activeCount = terminalSessionsOf(target, sessions).filter(isActive).length;
  const isSSH = host.protocol === 'ssh';

  return (
    <PageScroll contentWidth="reading" contentContainerStyle={{ paddingTop: 28 }}>
      <header className={styles.head}>
        <HostLogo name={host.name} logo={host.logo} size={64} />
        <div className={styles.texts}>
          <Text as="h2" lines={2} className={styles.name}>
            {host.name}
          </Text>
          <Text variant="code" lines={2} className={styles.connection}>
            {connectionLabel}
          </Text>
        </div>
      </header>
      {host.remark && (
        <Text as="p" className={styles.remark}>
          {host.remark}
        </Text>
      )}
      <div className={styles.actions}>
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
        {isSSH && (
          <Button
            variant="secondary"
            icon={Layers}
            label={t('actions.openTmux')}
            onClick={() => openTmux(target)}
          />
        )}
      </div>
      <dl className={styles.facts}>
        <Fact label={t('details.source')}>
          {target.kind === 'local' ? t('source.local') : target.bastion.label}
        </Fact>
        <Fact label={t('details.protocol')}>{protocol}</Fact>
        <Fact label={t('details.activeTerminals')} isLive={activeCount > 0}>
          {common('counts.session', { count: activeCount })}
        </Fact>
        {host.detectedOS && <Fact label={t('details.os')}>{host.detectedOS}</Fact>}
      </dl>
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
    </PageScroll>
  );
}

interface FactProps {
  label: string;
  isLive?: boolean;
  children: ReactNode;
}

const Fact = ({ label, isLive = false, children }: FactProps) => (
  <div className={styles.fact}>
    <dt>{label}</dt>
    <dd className={isLive ? styles.live : undefined}>{children}</dd>
  </div>
);
