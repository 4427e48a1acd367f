import { Ellipsis, Folder } from 'lucide-react';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { NativeActionMenu, type NativeMenuAction } from '#ui/controls/native-action-menu.tsx';
import styles from './group-row.module.css';
import { LibraryRow } from './library-row.tsx';

interface GroupRowProps {
  name: string;
  /** The names from the top level down; shown for a group inside another. */
  path?: string;
  depth?: number;
  count: string;
  accessibilityLabel: string;
  actions: readonly NativeMenuAction[];
  /** A group is being deleted: no other can be. */
  busy: boolean;
  onPress: () => void;
}

/** A group with a menu of what can be done with it. */
export function GroupRow({
  name,
  path = name,
  depth = 0,
  count,
  accessibilityLabel,
  actions,
  busy,
  onPress,
}: GroupRowProps) {
  return (
    <div className={styles.row}>
      <LibraryRow
        icon={Folder}
        title={name}
        detail={depth > 0 ? path : undefined}
        depth={depth}
        value={count}
        accessibilityLabel={accessibilityLabel}
        onPress={onPress}
      />
      <NativeActionMenu title={path} actions={actions} disabled={busy}>
        <IconButton
          icon={Ellipsis}
          appearance="plain"
          className={styles.menu}
          accessibilityLabel={accessibilityLabel}
          disabled={busy}
        />
      </NativeActionMenu>
    </div>
  );
}
