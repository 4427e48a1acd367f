/*
 * Offers the ways to add a credential as a menu behind a plus button; each opens the same form
 * with a different `kind`. The list is exported apart from the menu.
 */
import { FileDown, KeyRound, LockKeyhole, Plus } from 'lucide-react';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { NativeActionMenu } from '#ui/controls/native-action-menu.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';

/** `kind` is the parameter of the credential form. */
export const waysToAddCredential = [
  { kind: 'password', title: 'actions.addPassword', icon: LockKeyhole },
  { kind: 'generateKey', title: 'actions.generateKey', icon: KeyRound },
  { kind: 'privateKey', title: 'actions.importKey', icon: FileDown },
] as const;

export function CredentialAddMenu() {
  const { t } = useTranslation('credentials');
  return (
    <NativeActionMenu
      actions={waysToAddCredential.map(({ kind, title, icon }) => ({
        id: kind,
        title: t(title),
        icon,
        // `kind` doubles as the menu id, so it has to be unique in the list, and the form's route
        // has to understand each value.
        onPress: () => navigation.push('/credential-form', { kind }),
      }))}
    >
      <IconButton icon={Plus} appearance="plain" accessibilityLabel={t('actions.add')} />
    </NativeActionMenu>
  );
}
