import { Copy, type LucideIcon, Pencil, TextSelect, Trash2 } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { classNames } from '#ui/controls/class-names.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { AIMessageSelectionSheet } from './ai-message-selection-sheet.tsx';
import { copyMessageText } from './copy-message-text.ts';
import styles from './message-actions.module.css';

interface MessageActionsProps {
  /** What is copied; made when it is wanted. */
  text: () => string;
  edit?: { label: string; disabled: boolean; onPress: () => void };
  /** Takes back a question that waits. */
  onDelete?: (() => void) | undefined;
  /** Before the others. */
  children?: ReactNode;
}

/** What can be done with a message. */
export function MessageActions({ text, edit, onDelete, children }: MessageActionsProps) {
  const { t } = useTranslation('ai');
  const [selected, setSelected] = useState<string | null>(null);
  return (
    <div className={styles.actions}>
      {children}
      <Action icon={Copy} label={t('chat.copyMessage')} onPress={() => void copyMessageText(text())} />
      <Action icon={TextSelect} label={t('chat.selectText')} onPress={() => setSelected(text())} />
      {edit && <Action icon={Pencil} label={edit.label} disabled={edit.disabled} onPress={edit.onPress} />}
      {onDelete && (
        <Action icon={Trash2} label={t('chat.deleteQueuedMessage')} isDestructive onPress={onDelete} />
      )}
      <AIMessageSelectionSheet text={selected} onClose={() => setSelected(null)} />
    </div>
  );
}

interface ActionProps {
  icon: LucideIcon;
  label: string;
  disabled?: boolean;
  isDestructive?: boolean;
  onPress: () => void;
}

export const Action = ({
  icon: ActionIcon,
  label,
  disabled = false,
  isDestructive = false,
  onPress,
}: ActionProps) => (
  <button
    type="button"
    className={classNames(styles.action, isDestructive && styles.destructive)}
    disabled={disabled}
    onClick={onPress}
  >
    <ActionIcon size={14} />
    {label}
  </button>
);
