import { type KeyboardEvent, useEffect, useRef } from 'react';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './action-sheet.module.css';
import { AppSheet } from './app-sheet.tsx';
import { classNames } from './class-names.ts';
import type { Icon } from './icon.ts';
import { IconTile } from './icon-tile.tsx';
import { Name } from './name.tsx';
import { ScrollPart } from './scroll-part.tsx';
import { Text } from './text.tsx';

export interface ActionSheetAction {
  key: string;
  label: string;
  detail?: string | undefined;
  icon?: Icon;
  tone?: 'danger' | 'default';
  disabled?: boolean;
  /** Draws the line above the row even when the sheet draws none. */
  separated?: boolean;
  onPress: () => void;
}

interface ActionSheetProps {
  visible: boolean;
  title: string;
  description?: string | undefined;
  actions: readonly ActionSheetAction[];
  showSeparators?: boolean;
  cancelLabel?: string;
  /** Nothing can be pressed and the sheet stays. */
  busy?: boolean;
  /** For a sheet over a panel that is always dark. */
  themeVariant?: 'dark' | 'light' | undefined;
  onClose: () => void;
}

/** A list of choices. The chosen one runs once the owner has hidden the sheet, so that it may open the next layer. */
export function ActionSheet({
  visible,
  title,
  description,
  actions,
  showSeparators = true,
  cancelLabel,
  busy = false,
  themeVariant,
  onClose,
}: ActionSheetProps) {
  const { t } = useTranslation('common');
  const chosen = useRef<(() => void) | null>(null);
  useEffect(() => {
    if (visible) return;
    const run = chosen.current;
    chosen.current = null;
    // The sheet gives the focus back first: the next layer leads there again.
    if (run) queueMicrotask(run);
  }, [visible]);

  return (
    <AppSheet
      visible={visible}
      accessibilityLabel={title}
      dismissible={!busy}
      frameStyle={{ colorScheme: themeVariant }}
      onKeyDown={moveBetweenRows}
      onClose={onClose}
    >
      <div className={styles.header}>
        <Name as="h2" name={title} className={styles.title} aria-label={title} />
        {description && <Text className={styles.description}>{description}</Text>}
      </div>
      <ScrollPart className={styles.group}>
        {actions.map((action) => (
          <button
            key={action.key}
            type="button"
            className={classNames(
              styles.row,
              action.tone === 'danger' && styles.danger,
              (showSeparators || action.separated) && styles.separated,
            )}
            disabled={busy || action.disabled}
            onClick={() => {
              chosen.current = action.onPress;
              onClose();
            }}
          >
            {action.icon && (
              <IconTile
                icon={action.icon}
                tone={action.tone === 'danger' ? 'danger' : 'accent'}
                className={styles.tile}
              />
            )}
            <span className={styles.texts}>
              <Text variant="rowName" className={styles.label}>
                {action.label}
              </Text>
              {action.detail && (
                <Text lines={2} variant="rowDetail">
                  {action.detail}
                </Text>
              )}
            </span>
          </button>
        ))}
      </ScrollPart>
      <button type="button" className={styles.cancel} disabled={busy} onClick={onClose}>
        {cancelLabel ?? t('actions.cancel')}
      </button>
    </AppSheet>
  );
}

/** Also from the sheet itself, which has the focus at first. */
function moveBetweenRows(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
  if (!step) return;
  event.preventDefault();
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>(`.${styles.group} button:enabled`)];
  const position = rows.indexOf(document.activeElement as HTMLElement);
  rows.at((Math.max(position, step > 0 ? -1 : 0) + step) % rows.length)?.focus();
}
