import { Ellipsis } from 'lucide-react';
import { NativeActionMenu, type NativeMenuAction } from '#ui/controls/native-action-menu.tsx';
import { NavigationSheetIconAction } from '#ui/controls/navigation-action.tsx';

interface ToolMenuProps {
  accessibilityLabel: string;
  /** Something is being done: nothing else can be. */
  busy: boolean;
  actions: readonly NativeMenuAction[];
}

/** In the header of a sheet, dark like the terminals. */
export const ToolMenu = ({ accessibilityLabel, busy, actions }: ToolMenuProps) => (
  <NativeActionMenu themeVariant="dark" disabled={busy} actions={actions}>
    <NavigationSheetIconAction accessibilityLabel={accessibilityLabel} loading={busy}>
      <Ellipsis size={24} />
    </NavigationSheetIconAction>
  </NativeActionMenu>
);
