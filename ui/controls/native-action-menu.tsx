import { cloneElement, type ReactElement, useState } from 'react';
import { useTranslation } from '#ui/language/use-translation.ts';
import { ActionSheet, type ActionSheetAction } from './action-sheet.tsx';
import type { Icon } from './icon.ts';

export interface NativeMenuAction {
  id: string;
  title: string;
  icon?: Icon;
  destructive?: boolean;
  disabled?: boolean;
  onPress?: () => void;
}

/** What the menu changes in its trigger. */
interface TriggerProps {
  accessibilityLabel?: string | undefined;
  label?: string;
  'aria-label'?: string | undefined;
  'aria-haspopup'?: 'dialog';
  'aria-expanded'?: boolean;
  onClick?: () => void;
}

interface NativeActionMenuProps {
  /** The trigger's name, unless given. */
  title?: string;
  actions: readonly NativeMenuAction[];
  disabled?: boolean;
  /** For a menu over a panel that is always dark. */
  themeVariant?: 'dark' | 'light';
  /** A button. */
  children: ReactElement<TriggerProps>;
}

/** Makes a button open a sheet of actions. Without any the button stays as it is. */
export function NativeActionMenu({
  title,
  actions,
  disabled = false,
  themeVariant,
  children: trigger,
}: NativeActionMenuProps) {
  const { t } = useTranslation('common');
  const [open, setOpen] = useState(false);
  if (disabled || actions.length === 0) return trigger;

  const { accessibilityLabel, label, 'aria-label': ariaLabel } = trigger.props;
  return (
    <>
      {cloneElement(trigger, {
        'aria-haspopup': 'dialog',
        'aria-expanded': open,
        onClick: () => setOpen(true),
      })}
      <ActionSheet
        visible={open}
        title={title ?? accessibilityLabel ?? ariaLabel ?? label ?? t('actions.select')}
        actions={actions.map(menuRow)}
        themeVariant={themeVariant}
        onClose={() => setOpen(false)}
      />
    </>
  );
}

const menuRow = ({
  id,
  title,
  icon,
  destructive,
  disabled,
  onPress,
}: NativeMenuAction): ActionSheetAction => ({
  key: id,
  label: title,
  ...(icon && { icon }),
  tone: destructive ? 'danger' : 'default',
  disabled: disabled === true,
  onPress: () => onPress?.(),
});
