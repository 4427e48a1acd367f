import { ClipboardPaste, KeyRound } from 'lucide-react';
import type { DockToolProps } from '#terminal/dock/dock-tools.tsx';
import { sendSavedPassword } from '#terminal/dock/send-saved-password.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import type { Icon } from '#ui/controls/icon.ts';
import { SectionHeader } from '#ui/controls/section-header.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './custom-keys-panel.module.css';
import { TerminalKey } from './terminal-key.tsx';
import { arrowKeys, commonKeys, keySections, type TerminalKeyItem } from './terminal-key-catalog.ts';

/** Every key that a terminal knows and a phone's keyboard may not have. */
export function CustomKeysPanel({ session, interactions }: DockToolProps) {
  const { t } = useTranslation('tools');
  const disabled = !session.canWrite;
  const paste = () => {
    interactions.paste().catch((error) => showOperationError(t('terminalKeyboard.pasteToTerminal'), error));
  };
  const sendPassword = () => {
    interactions.resetModifiers();
    void sendSavedPassword(session, interactions);
  };
  const drawKey = (item: TerminalKeyItem) => (
    <TerminalKey key={item.accessibilityLabel} {...{ item, interactions, disabled }} />
  );
  return (
    <div className={styles.panel}>
      <div className={styles.actions}>
        <PanelAction
          icon={ClipboardPaste}
          label={t('terminalKeyboard.paste')}
          accessibilityLabel={t('terminalKeyboard.pasteToTerminal')}
          disabled={disabled}
          onPress={paste}
        />
        <PanelAction
          icon={KeyRound}
          label={t('terminalKeyboard.password')}
          accessibilityLabel={t('terminalKeyboard.sendPassword')}
          disabled={disabled}
          onPress={sendPassword}
        />
      </div>
      <div className={styles.main}>
        <section>
          <SectionHeader title={t('terminalKeyboard.common')} />
          <div className={styles.common}>{commonKeys.map(drawKey)}</div>
        </section>
        <section>
          <SectionHeader title={t('terminalKeyboard.arrows')} />
          <div className={styles.arrows}>{arrowKeys.map(drawKey)}</div>
        </section>
      </div>
      {keySections.map(({ title, items }) => (
        <section key={title}>
          <SectionHeader title={t(`terminalKeyboard.${title}`)} />
          <div className={styles.keys}>{items.map(drawKey)}</div>
        </section>
      ))}
    </div>
  );
}

function PanelAction({
  icon: ActionIcon,
  label,
  accessibilityLabel,
  disabled,
  onPress,
}: {
  icon: Icon;
  label: string;
  accessibilityLabel: string;
  disabled: boolean;
  onPress: () => void;
}) {
  return (
    <button
      type="button"
      className={styles.action}
      aria-label={accessibilityLabel}
      disabled={disabled}
      // Who taps twice wants it once.
      onClick={({ detail }) => detail < 2 && onPress()}
    >
      <ActionIcon size={16} />
      {label}
    </button>
  );
}
