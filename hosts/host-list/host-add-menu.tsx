import { FolderPlus, Folders, Plus, Server } from 'lucide-react';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { NativeActionMenu } from '#ui/controls/native-action-menu.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';

const entries = [
  { path: '/host-form', title: 'actions.add', icon: Server },
  { path: '/host-group-form', title: 'groupManagement.actions.add', icon: FolderPlus },
  { path: '/host-groups', title: 'groupManagement.actions.manage', icon: Folders },
] as const;

export function HostAddMenu() {
  const { t } = useTranslation('hosts');
  return (
    <NativeActionMenu
      actions={entries.map(({ path, title, icon }) => ({
        id: path,
        title: t(title),
        icon,
        onPress: () => navigation.push(path),
      }))}
    >
      <IconButton icon={Plus} appearance="plain" accessibilityLabel={t('actions.addMenu')} />
    </NativeActionMenu>
  );
}
