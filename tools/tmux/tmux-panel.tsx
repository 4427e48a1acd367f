import { ArrowRightLeft, LogOut, Pencil, Plus, ServerOff, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { type TmuxSession, tmuxSessionName } from '#contract/ssh/tmux.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { DockToolProps } from '#terminal/dock/dock-tools.tsx';
import { DockButton, RefreshButton } from '#tools/panel/dock-button.tsx';
import { PanelMessage, PanelSpinner } from '#tools/panel/panel-message.tsx';
import { ToolPanel } from '#tools/panel/tool-panel.tsx';
import { confirmAction } from '#ui/alerts/confirm-action.ts';
import { classNames } from '#ui/controls/class-names.ts';
import { Name } from '#ui/controls/name.tsx';
import { NativeTextPrompt } from '#ui/controls/native-text-prompt.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './tmux-panel.module.css';
import { useTmuxSessions } from './use-tmux-sessions.ts';

/** The tmux sessions of the server, and which of them the terminal shows. */
export function TmuxPanel({ session }: DockToolProps) {
  const { t } = useTranslation('tools');
  const { canWrite } = session;
  const tmux = useTmuxSessions(session);
  const { list, currentName, error, isBusy } = tmux;
  /** Null: a new one is being named. */
  const [named, setNamed] = useState<TmuxSession | null>(null);
  const [isNaming, setIsNaming] = useState(false);
  const askForName = (of: TmuxSession | null) => {
    setNamed(of);
    setIsNaming(true);
  };

  return (
    <ToolPanel
      title={currentName ? t('tmux.currentTitle', { name: currentName }) : t('tmux.title')}
      status={error ?? statusLine()}
      isFailure={Boolean(error)}
      actions={
        <>
          {currentName && (
            <DockButton
              icon={LogOut}
              label={t('tmux.exit')}
              accessibilityLabel={t('tmux.exitLabel')}
              disabled={isBusy}
              onPress={tmux.exit}
            />
          )}
          <DockButton
            icon={Plus}
            label={t('tmux.create')}
            accessibilityLabel={t('tmux.createLabel')}
            disabled={!canWrite || isBusy || list?.available === false}
            onPress={() => askForName(null)}
          />
          <RefreshButton
            accessibilityLabel={t('tmux.refreshLabel')}
            disabled={!canWrite || (isBusy && !list)}
            busy={canWrite && isBusy && list !== null}
            onPress={tmux.refresh}
          />
        </>
      }
    >
      {content()}
      <NativeTextPrompt
        visible={isNaming}
        title={t(named ? 'tmux.editTitle' : 'tmux.createTitle')}
        message={t('tmux.nameHint')}
        initialValue={named?.name ?? ''}
        placeholder={t('tmux.namePlaceholder')}
        colorScheme="dark"
        cancelLabel={i18n.t('common:actions.cancel')}
        confirmLabel={t(named ? 'tmux.saveAction' : 'tmux.createAction')}
        validate={(text) => tmuxSessionName.test(text.trim()) && text.trim() !== named?.name}
        onClose={() => setIsNaming(false)}
        onSubmit={(text) => (named ? tmux.rename(named, text) : tmux.create(text))}
      />
    </ToolPanel>
  );

  function statusLine(): string {
    if (!canWrite) return t('tmux.waiting');
    if (!list) return t('tmux.loadingStatus');
    if (!list.available) return t('tmux.unavailable');
    const count = list.sessions.length;
    if (!list.version) return t('tmux.remoteWorkspaceCount', { count });
    return `${list.version} · ${t('tmux.workspaceCount', { count })}`;
  }

  function content() {
    if (!canWrite) return <PanelMessage icon={ServerOff}>{t('tmux.connectionRequired')}</PanelMessage>;
    if (!list) return isBusy ? <PanelSpinner /> : null;
    if (!list.available)
      return <PanelMessage icon={ServerOff}>{i18n.t('errors:tools.tmuxUnavailable')}</PanelMessage>;
    if (list.sessions.length === 0) return <PanelMessage>{t('tmux.empty')}</PanelMessage>;
    return (
      <ul className={styles.sessions}>
        {list.sessions
          .toSorted((one, other) => other.createdAt - one.createdAt)
          .map((each) => (
            <TmuxSessionRow
              key={each.id}
              session={each}
              isCurrent={each.name === currentName}
              disabled={isBusy}
              onAttach={() => tmux.attach(each)}
              onRename={() => askForName(each)}
              onDestroy={() => confirmDestroy(each, tmux.destroy)}
            />
          ))}
      </ul>
    );
  }
}

interface TmuxSessionRowProps {
  session: TmuxSession;
  isCurrent: boolean;
  disabled: boolean;
  onAttach: () => void;
  onRename: () => void;
  onDestroy: () => void;
}

function TmuxSessionRow({
  session: { name, windows, attached, attachedClients },
  isCurrent,
  disabled,
  onAttach,
  onRename,
  onDestroy,
}: TmuxSessionRowProps) {
  const { t } = useTranslation('tools');
  const prefix = isCurrent ? t('tmux.currentPrefix') : attached ? t('tmux.connectedPrefix') : '';
  const clients = attachedClients > 0 ? ` · ${t('tmux.clients', { count: attachedClients })}` : '';
  return (
    <li className={classNames(styles.session, isCurrent && styles.current)}>
      <button
        type="button"
        className={styles.attach}
        aria-label={t(isCurrent ? 'tmux.currentLabel' : 'tmux.switchLabel', { name })}
        disabled={disabled || isCurrent}
        onClick={onAttach}
      >
        <ArrowRightLeft size={16} className={styles.mark} />
        <span className={styles.texts}>
          <Name name={name} className={styles.name} />
          <Text lines={1} className={styles.detail}>
            {`${prefix}${t('tmux.windows', { count: windows })}${clients}`}
          </Text>
        </span>
      </button>
      <DockButton
        icon={Pencil}
        accessibilityLabel={t('tmux.editLabel', { name })}
        disabled={disabled}
        onPress={onRename}
      />
      <DockButton
        icon={Trash2}
        tone="danger"
        accessibilityLabel={t('tmux.destroyLabel', { name })}
        disabled={disabled}
        onPress={onDestroy}
      />
    </li>
  );
}

async function confirmDestroy(session: TmuxSession, destroy: (session: TmuxSession) => void): Promise<void> {
  const { name, attachedClients: count } = session;
  const warning = count > 0 ? i18n.t('tools:tmux.clientWarning', { count }) : '';
  const isConfirmed = await confirmAction({
    title: i18n.t('tools:tmux.destroyTitle'),
    message: i18n.t('tools:tmux.destroyDescription', { name, warning }),
    confirmLabel: i18n.t('tools:tmux.destroy'),
  });
  if (isConfirmed) destroy(session);
}
