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
  /** Makes the entry a group: its own title isn't shown, its state counts for all in it. */
  subactions?: readonly NativeMenuAction[];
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
  onOpenChange?: (open: boolean) => void;
  /** A button. */
  children: ReactElement<TriggerProps>;
}

/** Makes a button open a sheet of actions. Without any the button stays as it is. */
export function NativeActionMenu({
  title,
  actions,
  disabled = false,
  themeVariant,
  onOpenChange,
  children: trigger,
}: NativeActionMenuProps) {
  const { t } = useTranslation('common');
  const [open, setOpen] = useState(false);
  if (disabled || actions.length === 0) return trigger;

  const change = (next: boolean) => {
    setOpen(next);
    onOpenChange?.(next);
  };
  const { accessibilityLabel, label, 'aria-label': ariaLabel } = trigger.props;
  return (
    <>
      {cloneElement(trigger, {
        'aria-haspopup': 'dialog',
        'aria-expanded': open,
        onClick: () => change(true),
      })}
      <ActionSheet
        visible={open}
        title={title ?? accessibilityLabel ?? ariaLabel ?? label ?? t('actions.select')}
        actions={menuRows(actions)}
        themeVariant={themeVariant}
        onClose={() => change(false)}
      />
    </>
  );
}

function menuRows(actions: readonly NativeMenuAction[], isGroupDisabled = false): ActionSheetAction[] {
  return actions.flatMap(({ id, title, icon, destructive, disabled, subactions, onPress }) => {
    const isDisabled = isGroupDisabled || disabled === true;
    if (subactions) return menuRows(subactions, isDisabled);
    return {
      key: id,
      label: title,
      ...(icon && { icon }),
      tone: destructive ? 'danger' : 'default',
      disabled: isDisabled,
      onPress: () => onPress?.(),
    };
  });
}
