import { UserRound } from 'lucide-react';
import type { SignedInAccount } from '#core/account/official-account-record.ts';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useAccountPicture } from './use-account-picture.ts';

interface OfficialAccountRowProps {
  /** Null: signed out. */
  account: SignedInAccount | null;
  density?: 'compact';
  /** The second line while signed out. */
  signedOutDescription?: string;
  showSubtitle?: boolean;
  showValue?: boolean;
  onPress?: () => void;
}

export function OfficialAccountRow({
  account,
  signedOutDescription,
  showSubtitle = true,
  showValue = true,
  ...row
}: OfficialAccountRowProps) {
  const { t } = useTranslation('settings');
  const { name, mail, avatar } = account?.user ?? {};
  const picture = useAccountPicture(avatar);
  const subtitle = account
    ? name
      ? mail
      : t('account.signedInDescription')
    : (signedOutDescription ?? t('account.description'));
  return (
    <SettingsRow
      icon={UserRound}
      imageUrl={picture}
      iconColor="var(--accent)"
      iconBackgroundColor="var(--accent-soft)"
      title={name || mail || t('account.title')}
      subtitle={showSubtitle ? subtitle : undefined}
      value={showValue && !account ? t('account.statusSignedOut') : undefined}
      {...row}
    />
  );
}
