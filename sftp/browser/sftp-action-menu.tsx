import { Ellipsis, Eye, EyeOff, FolderPlus, Star, StarPlus } from 'lucide-react';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { NativeActionMenu } from '#ui/controls/native-action-menu.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';

interface SFTPActionMenuProps {
  className: string | undefined;
  disabled: boolean;
  showsHidden: boolean;
  onAddFavorite: () => void;
  onShowFavorites: () => void;
  onCreateDirectory: () => void;
  onToggleHidden: () => void;
}

/** What concerns the folder as a whole. */
export function SFTPActionMenu({ className, disabled, showsHidden, ...on }: SFTPActionMenuProps) {
  const { t } = useTranslation('sftp');
  return (
    <NativeActionMenu
      disabled={disabled}
      actions={[
        {
          id: 'favoriteCurrentDirectory',
          title: t('favorite.addCurrent'),
          icon: StarPlus,
          onPress: on.onAddFavorite,
        },
        { id: 'favorites', title: t('favorite.title'), icon: Star, onPress: on.onShowFavorites },
        {
          id: 'createDirectory',
          title: t('screen.createDirectory'),
          icon: FolderPlus,
          onPress: on.onCreateDirectory,
        },
        {
          id: 'toggleHiddenFiles',
          title: t(showsHidden ? 'screen.hideHidden' : 'screen.showHidden'),
          icon: showsHidden ? EyeOff : Eye,
          onPress: on.onToggleHidden,
        },
      ]}
    >
      <IconButton
        icon={Ellipsis}
        appearance="plain"
        className={className}
        accessibilityLabel={t('screen.operations')}
        disabled={disabled}
      />
    </NativeActionMenu>
  );
}
